/** The elements that show one of these addresses. */
export function hideElements(urls: string[]) {
  for (const element of document.querySelectorAll<HTMLImageElement | HTMLIFrameElement>(
    "img, iframe",
  )) {
    const shown = (element instanceof HTMLImageElement && element.currentSrc) || element.src;
    if (urls.includes(shown)) element.style.setProperty("display", "none", "important");
  }
}
