/** The build that this page is of. The number rises with the code, and is 0 where the document has none. */
export function pageBuild(): number {
  return Number(document.querySelector<HTMLMetaElement>('meta[name="tovane-build"]')?.content) || 0;
}
