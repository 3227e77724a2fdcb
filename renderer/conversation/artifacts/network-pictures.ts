/** Whether something would be missing that only a network can give. */
export const hasNetworkPictures = (html: string): boolean =>
  /<(?:img|image|source|input|video)\b[^>]*?\s(?:src|srcset|href|poster)\s*=\s*["']?\s*(?:https?:)?\/\/|url\(\s*["']?\s*(?:https?:)?\/\//i.test(
    html,
  )
