/**
 * Whether a text is the address of a picture that this page can show; icons may also be a word or a sign. Files of this
 * computer are refused to a page that comes over http.
 */
export const isPictureAddress = (text: string | null | undefined): text is string =>
  /^\s*(?:https?:|data:image\/|blob:)/i.test(text ?? '')

export { isPictureAddress as isRenderableAppIcon }
