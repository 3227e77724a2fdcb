export { isPictureAddress as isRenderableMentionIcon } from '../../shell/picture-address'

export type MentionKind = 'skill' | 'app' | 'agent' | 'artifact'

/**
 * No width or height is set, so the element that holds the drawing decides its size. The lines go
 * in unescaped and the result is later inserted as markup, so pass nothing but constants like
 * those below.
 */
const draw = (lines: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round">${lines}</svg>`

/**
 * The Record type makes the compiler demand a drawing for each kind. The lookup further down asks
 * for own keys, so a kind such as 'constructor' gets the skill drawing and not something
 * inherited.
 */
const MENTION_ICON_SVG: Record<MentionKind, string> = {
  skill: draw(
    '<path d="M11 4.5 13 10l5.5 2-5.5 2-2 5.5L9 14l-5.5-2L9 10z"/><path d="M18.5 3v4M16.5 5h4M19.5 17.5v3M18 19h3"/>',
  ),
  app: draw('<rect x="3" y="4.5" width="18" height="15" rx="2.5"/><path d="M3 9.5h18M6.5 7h.01M9.5 7h.01"/>'),
  agent: draw(
    '<rect x="4.5" y="8.5" width="15" height="11" rx="2.5"/><path d="M12 8.5V4.5M10 4.5h4M2 13v2.5M22 13v2.5M9.5 13v1.5M14.5 13v1.5"/>',
  ),
  artifact: draw(
    '<path d="m20.5 11.5-8.6 8.6a5.5 5.5 0 0 1-7.8-7.8l8.6-8.6a3.7 3.7 0 0 1 5.2 5.2l-8.6 8.6a1.8 1.8 0 0 1-2.6-2.6l8-8"/>',
  ),
}

/** A line drawing in the colour of the text around it. Nothing from outside is in it. */
export const getMentionIconSvg = (kind: string | undefined): string =>
  (Object.hasOwn(MENTION_ICON_SVG, kind ?? '') && MENTION_ICON_SVG[kind as MentionKind]) || MENTION_ICON_SVG.skill
