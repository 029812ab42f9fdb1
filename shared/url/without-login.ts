/** The same address without the name and password that may stand before its host. Others learn of the addresses of pages. */
export function withoutLogin(url: string): string {
  return url.replace(/^((?:view-source:)?https?:\/\/)[^/?#]*@/i, "$1");
}
