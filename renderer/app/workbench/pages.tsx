/*
 * Shows the parts that pages are built from: headers, empty and error states, loading marks,
 * avatars and a sandboxed document. It holds no state, and its search and retry handlers do
 * nothing, so the specimens keep the look that their props give them. The one handler with an
 * effect is the frame's Escape callback, which shows a toast.
 */
import { ArrowLeft, Plus } from 'lucide-react'
import { appToast } from '../../shell/feedback/toast'
import {
  Avatar,
  Button,
  EmptyState,
  ErrorNote,
  IconButton,
  PageHeader,
  SandboxedFrame,
  SearchField,
  Skeleton,
  Spinner,
} from '../../ui'
import { Group, Line, LONG_NAME } from './specimen'

/**
 * Each element tests one limit of the frame: a link, an image from the network and a script. The
 * script would replace all the text of the body, so a paragraph that is still readable shows that
 * it did not run.
 */
const MAIL = `<!doctype html><body style="font:14px system-ui;margin:16px">
<p>来自外部的邮件。<a href="https://example.com">链接</a>在浏览器里打开，<img src="https://example.com/a.png" alt="网络图片"> 不会加载。</p>
<script>document.body.textContent = '脚本运行了'</script></body>`

/**
 * Avatar shapes alternate by position: index 0 is a tile, index 1 is round. The names serve as
 * keys and must differ. The last avatar has an image source that can't be decoded, to show what
 * appears when a picture fails.
 */
export const Pages = () => (
  <Group id="pages" title="页面与图片">
    <Line title="PageHeader">
      <PageHeader
        className="w-full"
        title="数字伙伴"
        description="每位伙伴有自己的知识、应用和会话。"
        actions={
          <>
            <SearchField className="w-52" value="" onValueChange={() => {}} placeholder="搜索伙伴" />
            <Button variant="primary" icon={<Plus />}>
              新建伙伴
            </Button>
          </>
        }
      />
      <PageHeader
        className="w-full"
        before={<IconButton label="返回" icon={<ArrowLeft />} />}
        title={LONG_NAME}
        actions={<Button>管理</Button>}
      />
    </Line>
    <Line title="EmptyState">
      <EmptyState
        className="w-full rounded-lg border"
        title="还没有数字伙伴"
        description="伙伴会记住你的资料和习惯，替你完成重复的工作。"
        action={<Button variant="primary">创建第一位伙伴</Button>}
      />
    </Line>
    <Line title="ErrorNote">
      <ErrorNote className="w-full" onRetry={() => {}}>
        无法连接服务，请检查网络后重试。
      </ErrorNote>
      <ErrorNote className="w-80" onRetry={() => {}} retrying>
        {LONG_NAME}
      </ErrorNote>
    </Line>
    <Line title="Spinner, Skeleton">
      <Spinner className="size-5" />
      <Spinner look="cubes" className="text-xl" />
      <Spinner look="dots" className="text-xl" />
      <Skeleton className="w-40" />
    </Line>
    <Line title="Avatar">
      {['财务助手', 'Research', '林晓', '客服', '👩‍💻 工程师', '采购'].map((name, place) => (
        <Avatar key={name} name={name} shape={place % 2 ? 'round' : 'tile'} />
      ))}
      <Avatar name="旅行" size={28} />
      <Avatar name="图片失效" src="data:image/png,broken" size={28} shape="round" />
    </Line>
    <Line title="SandboxedFrame">
      <SandboxedFrame
        title="邮件"
        html={MAIL}
        onEscape={() => appToast.info('文档里按下了 Escape')}
        className="h-24 rounded-lg border"
      />
    </Line>
  </Group>
)
