/** Whether a text is the address of a picture that this page can show; icons may also be a word or a file. */
export const isRenderableAppIcon = (icon: string | null | undefined): icon is string => /^(http|data:)/.test(icon ?? '')
