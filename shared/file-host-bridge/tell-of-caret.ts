/** The page around this one can't see whether somebody writes here, or only reads. */
export function tellOfCaret(post: (hasCaret: boolean) => void) {
  const tell = () => {
    let field = document.activeElement;
    while (field?.shadowRoot?.activeElement) field = field.shadowRoot.activeElement;
    const isText = field instanceof HTMLElement && field.isContentEditable;
    post(isText || (field?.matches("input, textarea, iframe") ?? false));
  };
  for (const change of ["focusin", "focusout"]) document.addEventListener(change, tell);
  // Who presses a mere text gives the keyboard to no element.
  window.addEventListener("focus", tell);
}
