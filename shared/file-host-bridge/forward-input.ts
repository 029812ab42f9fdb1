import type { PostToHost } from "./preview-messages.ts";

/** Hands the host what the user does in the document but means for what stands around it. */
export function forwardInput(
  post: PostToHost,
  pages: () => { count: number; isScrolledByHost: boolean },
) {
  document.addEventListener(
    "wheel",
    (event) => {
      const { deltaX, deltaY, clientX, clientY } = event;
      if (event.ctrlKey || event.metaKey) {
        post({ type: "tovane-preview-zoom", deltaY, clientX, clientY });
      } else if (pages().isScrolledByHost) {
        post({ type: "tovane-preview-wheel", deltaX, deltaY });
      } else return;
      event.preventDefault();
    },
    { passive: false },
  );

  document.addEventListener(
    "keydown",
    (event) => {
      const { key, metaKey, ctrlKey, altKey, shiftKey, target } = event;
      const isTyped =
        target instanceof HTMLElement &&
        (target.isContentEditable || target.matches("input, textarea"));
      if ((key === "Escape" || key === "F6") && !metaKey && !ctrlKey && !altKey) {
        post({ type: "tovane-preview-key", key, shiftKey });
      } else if ((metaKey || ctrlKey) && ["=", "+", "-", "_", "0"].includes(key)) {
        post({ type: "tovane-preview-zoom-key", key });
      } else if (metaKey || ctrlKey || altKey || isTyped || pages().count < 2) {
        return;
      } else if (key === "ArrowLeft" || key === "ArrowRight") {
        post({ type: "tovane-preview-page", dir: key === "ArrowRight" ? 1 : -1 });
      } else return;
      event.preventDefault();
    },
    true,
  );

  document.addEventListener("dblclick", ({ clientX, clientY }) => {
    // Elsewhere two quick clicks may be for the document's own buttons.
    if (pages().count < 2) return;
    post({ type: "tovane-preview-zoom-dblclick", clientX, clientY });
  });

  // Followed in here, the way to another site would lead into a frame that most sites refuse.
  const leadsElsewhere = ({ protocol, origin }: URL | HTMLAnchorElement) =>
    /^https?:$/.test(protocol) && origin !== location.origin;

  document.addEventListener("click", (event) => {
    const link = event.target instanceof Element && event.target.closest("a[href]");
    if (event.defaultPrevented || !(link instanceof HTMLAnchorElement)) return;
    if (!leadsElsewhere(link)) return;
    event.preventDefault();
    post({ type: "tovane-preview-link", url: link.href, meta: event.metaKey || event.ctrlKey });
  });

  // Such as the search of a saved page. Its fields may be called "action" and "method".
  document.addEventListener("submit", (event) => {
    const { target: form, submitter } = event;
    if (event.defaultPrevented || !(form instanceof HTMLFormElement)) return;
    const setting = (name: string) =>
      submitter?.getAttribute(`form${name}`) ?? form.getAttribute(name) ?? "";
    if (!URL.canParse(setting("action"), document.baseURI)) return;
    const url = new URL(setting("action"), document.baseURI);
    if (!leadsElsewhere(url) || /^(post|dialog)$/i.test(setting("method"))) return;
    event.preventDefault();
    const fields = Array.from(new FormData(form, submitter), ([name, value]) => [
      name,
      typeof value === "string" ? value : value.name,
    ]);
    url.search = new URLSearchParams(fields).toString();
    post({ type: "tovane-preview-link", url: url.href, meta: false });
  });
}
