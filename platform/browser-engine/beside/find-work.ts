/**
 * What the user is at in a document: "text", an embedded "page", or the address to which the link or the form leads that
 * was pressed last.
 */
export function findWork(): string | null {
  let active = document.activeElement;
  while (active?.shadowRoot?.activeElement) active = active.shadowRoot.activeElement;
  if (!active) return null;
  if (active.matches(":read-write")) return "text";
  if (active.matches("iframe, frame")) return "page";
  if (active instanceof HTMLAnchorElement) return active.href;
  const { form } = active as Partial<HTMLButtonElement>;
  if (!form) return null;
  // A field may be called "action", and stand in place of the address.
  const address = active.getAttribute("formaction") ?? form.getAttribute("action") ?? "";
  return new URL(address, document.baseURI).href;
}
