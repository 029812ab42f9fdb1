/*
 * Renders an error model into an element, then finds the buttons in that fresh markup by their
 * data attributes and attaches their handlers.
 */
import {
  type ErrorScreenModel,
  errorScreenCopyButtonHtml,
  errorScreenCopyText,
  errorScreenHtml,
} from "./error-screen.ts";

const copiedMs = 2000;

/** Paints the screen into an element and wires its buttons; Retry reloads the page unless told. */
export function mountErrorScreen(
  element: Element,
  model: ErrorScreenModel,
  { onRetry = () => location.reload() }: { onRetry?: () => void } = {},
) {
  element.innerHTML = errorScreenHtml(model);
  element.querySelector("[data-error-retry]")?.addEventListener("click", onRetry);

  const copyButton = element.querySelector("[data-error-copy]") as HTMLElement;
  copyButton.addEventListener("click", () => {
    navigator.clipboard?.writeText(errorScreenCopyText(model)).catch(() => {});
    // Only the button's content is swapped, so its click listener survives both this and the
    // change back after two seconds.
    copyButton.innerHTML = errorScreenCopyButtonHtml(model, true);
    setTimeout(() => {
      copyButton.innerHTML = errorScreenCopyButtonHtml(model, false);
    }, copiedMs);
  });
}
