/*
 * Lets the user drop or choose an icon file and shows the uploaded picture beside it. The
 * component holds no state: a file goes out through `onFile`, and the preview changes only when
 * the owner passes a new `url` back.
 */
import { inMegabytes, MAX_ICON_BYTES } from '../../../common/limits'
import { appToast } from '../../shell/feedback/toast'
import { FileDropZone } from '../../ui'
import { WORKSPACE_ICON_FILES } from './partner-form'

interface CustomIconPanelProps {
  /** The uploaded picture, if there is one. */
  url: string
  /**
   * Affects the drop zone only; an earlier preview stays until `url` changes.
   */
  uploading: boolean
  /**
   * Gets the first file only, and isn't called for an empty selection. `useIconUpload` enforces
   * the size limit that the hint names.
   */
  onFile: (file: File) => void
}

/** Takes a picture of the user's own and shows it. */
export const CustomIconPanel = ({ url, uploading, onFile }: CustomIconPanelProps) => (
  <div className="mt-1 grid grid-cols-[1fr_10rem] gap-2">
    <FileDropZone
      title="点击或拖拽图片到此上传"
      hint={`PNG、JPG、WEBP 或 SVG，最大 ${inMegabytes(MAX_ICON_BYTES)}`}
      action="选择本地文件"
      accept={WORKSPACE_ICON_FILES}
      loading={uploading}
      onFiles={([file]) => file && onFile(file)}
      onRefused={() => appToast.error('仅支持上传 png、jpg、jpeg、webp、svg 格式图标')}
      className="py-4"
    />
    <div className="flex flex-col items-center justify-center rounded-lg bg-foreground-3 p-3 text-center text-muted-foreground text-xs">
      {url ? (
        <img src={url} alt="自定义图标预览" draggable={false} className="size-20 rounded-xl object-cover" />
      ) : (
        <>
          <p className="font-medium text-sm">暂无预览</p>
          <p className="mt-0.5">上传后可在这里预览图标</p>
        </>
      )}
    </div>
  </div>
)
