/*
 * Shows what makes up a partner's role, namely its two prompts, its skills and the apps it may
 * call, and opens the publishing dialog. A store made for the partner code supplies the data, and
 * edits go back through that store, whose new snapshot redraws the page. What may be edited is
 * worked out on each draw from the account's right and the loaded snapshot. Without a snapshot the
 * page offers a retry instead.
 */
import { Lock, Upload } from 'lucide-react'
import { useState } from 'react'
import { authStore } from '../../shell/account/auth-store'
import { usePageState } from '../../shell/stores/page-store'
import { Button, DialogLoadingBoundary, ErrorNote } from '../../ui'
import { SectionBar } from '../section-bar'
import { usePartnerStore } from '../use-partner-store'
import { AppScopeList } from './app-scope-list'
import { getRolePermissions } from './permissions'
import { PromptAssetBlock } from './prompt-asset-block'
import { PublishDigitalHumanTemplateDialog } from './publish-dialog'
import { RoleStore } from './role-store'
import { SkillList } from './skill-list'

/**
 * Each `kind` has to match in several places: it picks the text in the snapshot, the entry in the
 * permissions and the store's mark for a running save. With the partner code it also forms the
 * draft key, so that partner `w1` gets `w1 rolePrompt` and `w1 systemPrompt`.
 */
const PROMPT_BLOCKS = [
  { kind: 'rolePrompt', title: '角色说明', description: '说明数字人是谁、擅长什么，以及应该如何帮助用户。' },
  { kind: 'systemPrompt', title: '行为与边界', description: '设置数字人的工作方式、回答原则和需要遵守的规则。' },
] as const

/** Who a partner is, how it works and what it may use. */
export function WorkspaceRoleIdentityPanel({ wkpCode }: { wkpCode: string }) {
  const store = usePartnerStore(RoleStore, wkpCode)
  const { loading, error, snapshot, profile, running } = usePageState(store)
  // Undefined as long as there is no user info, so the permissions have to cope with a right that
  // is not known yet.
  const right = usePageState(authStore, ({ currentUserInfo }) => currentUserInfo?.canPublishDhTemplate)
  const permissions = getRolePermissions(right, snapshot)
  const { hasRight, canWrite } = permissions
  // This is only the wish to publish. The dialog is drawn while writing is allowed and both
  // snapshot and profile are present, so it also disappears when one of these conditions ends,
  // though the flag stays set.
  const [publishOpen, setPublishOpen] = useState(false)

  return (
    <>
      <SectionBar title="数字人能力" description="编辑数字人的角色、工作方式和可使用的能力。">
        {hasRight ? (
          <Button icon={<Upload />} disabled={!canWrite} onClick={() => setPublishOpen(true)}>
            发布到市场
          </Button>
        ) : (
          <p className="flex items-center gap-1.5 text-muted-foreground">
            <Lock className="size-4" />
            当前账号只能查看数字人配置。
          </p>
        )}
      </SectionBar>
      <DialogLoadingBoundary loading={loading} label="正在加载数字人配置">
        {snapshot ? (
          <>
            {PROMPT_BLOCKS.map(({ kind, ...texts }) => (
              <PromptAssetBlock
                key={kind}
                draftKey={`${wkpCode} ${kind}`}
                {...texts}
                content={snapshot[kind].content}
                canEdit={permissions[kind]}
                saving={running.has(kind)}
                onSave={content => store.savePrompt(kind, content)}
              />
            ))}
            <SkillList store={store} canWrite={canWrite} />
            <AppScopeList store={store} canSwitch={hasRight} />
          </>
        ) : (
          <ErrorNote onRetry={store.loadBuilder}>{error}</ErrorNote>
        )}
      </DialogLoadingBoundary>
      {publishOpen && canWrite && snapshot && profile && (
        <PublishDigitalHumanTemplateDialog
          role={{
            wkpCode,
            templateRef: snapshot.templateRef ?? profile.digitalHumanTemplateRef,
            roleProfile: profile.digitalHumanRoleProfile,
          }}
          onClose={() => setPublishOpen(false)}
        />
      )}
    </>
  )
}
