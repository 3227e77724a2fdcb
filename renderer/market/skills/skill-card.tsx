/*
 * Draws a skill of the market as a card with its icon, source, version and an install button.
 * Installing is left to the owner: the card gets `installed` and `installing` as props and reports
 * a click. The only state is in the icon, which remembers that its picture failed to load.
 */
import { Check, Download, ShieldCheck } from 'lucide-react'
import { useState } from 'react'
import { isPictureAddress } from '../../shell/picture-address'
import { Badge, Card, IconButton } from '../../ui'
import type { SkillMarketItem } from './skill-market-client'

const TONES = ['#334e8f, #607fc9', '#365d58, #62a395', '#76513d, #bd8661', '#574878, #917ec1', '#49616f, #7faabd']

/**
 * The id picks the colours, so a skill looks the same every time: 7 % 5 is 2, the third pair.
 * `Math.abs` keeps a negative id from giving a negative index, which would find nothing.
 */
export const iconTone = (id: number): string => `linear-gradient(135deg, ${TONES[Math.abs(id) % TONES.length]})`

/**
 * Spreading splits the text by code points, so a first character outside the basic plane is not
 * cut in half. A text of nothing but blanks has no first character and gives the fixed one.
 */
export const skillInitial = ({ nameCn, name, folderName }: SkillMarketItem): string =>
  ([...(nameCn || name || folderName).trim()][0] ?? '技').toUpperCase()

/**
 * Null and unknown origins count as official. QWEN is the one origin that gets no label, and the
 * card then shows no source mark.
 */
export function sourceLabel(originType: string | null): string | undefined {
  if (originType === 'CLAWHUB') return 'ClawHub 镜像'
  if (originType === 'OPENCLAWSKILLS') return 'OpenClaw 镜像'
  return originType === 'QWEN' ? undefined : '官方发布'
}

/** What the install button says. */
export interface SkillHints {
  install: string
  reinstall: string
  /** In place of both, where there is no partner to install into. */
  noPartner?: string
}

export interface SkillCardProps {
  skill: SkillMarketItem
  installed: boolean
  installing: boolean
  disabled?: boolean
  hints: SkillHints
  onInstall: () => void
}

/**
 * An installed skill keeps a working button, which then offers to install it again; `installed`
 * changes its look and label, and `disabled` is what blocks it.
 */
export function SkillCard({ skill, installed, installing, disabled, hints, onInstall }: SkillCardProps) {
  const source = sourceLabel(skill.originType)
  const title = skill.nameCn || skill.name
  return (
    <Card
      aria-label={title}
      picture={<SkillIcon skill={skill} />}
      title={
        <>
          {title}
          {skill.recommended && (
            <Badge tone="warning" className="ml-1.5 align-text-top">
              推荐
            </Badge>
          )}
        </>
      }
      subtitle={skill.name}
      actions={
        <IconButton
          label={hints.noPartner ?? (installing ? '正在安装…' : installed ? hints.reinstall : hints.install)}
          icon={installed ? <Check className="text-success" /> : <Download />}
          loading={installing}
          disabled={disabled}
          onClick={onInstall}
          className={installed ? 'mr-1.5' : 'mr-1.5 bg-brand/9 text-brand-text'}
        />
      }
      description={skill.descriptionCn || skill.description || '暂无技能说明'}
      footer={
        <>
          {source && (
            <span className="flex shrink-0 items-center gap-1 text-success-text text-xs">
              <ShieldCheck className="size-3.5" />
              {source}
            </span>
          )}
          <span className="ml-auto truncate text-muted-foreground text-xs">v{skill.version}</span>
        </>
      }
    />
  )
}

function SkillIcon({ skill }: { skill: SkillMarketItem }) {
  // Once set, it stays for as long as the icon is mounted. The initial lies beneath the picture,
  // so it shows while the picture loads and after it has failed.
  const [broken, setBroken] = useState(false)
  return (
    <span
      aria-hidden
      style={{ background: iconTone(skill.id) }}
      className="relative flex size-10 shrink-0 items-center justify-center overflow-hidden rounded-lg font-semibold text-lg text-white"
    >
      {skillInitial(skill)}
      {isPictureAddress(skill.iconUrl) && !broken && (
        <img src={skill.iconUrl} alt="" onError={() => setBroken(true)} className="absolute size-full object-cover" />
      )}
    </span>
  )
}
