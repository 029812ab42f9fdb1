/** What the screen says of an error. */
export interface ErrorScreenModel {
  /**
   * All fields hold raw text. Escaping happens only where HTML is built, so the copied text keeps
   * the real characters.
   */
  title: string;
  message: string;
  stack: string | null;
  componentStack: string | null;
  retryLabel: string;
  copyLabel: string;
  copiedLabel: string;
}

/**
 * Every field may be missing; errorScreenModel fills the gaps.
 */
export interface ErrorReport {
  message?: string;
  stack?: string | null;
  componentStack?: string | null;
}

/** Set on the boot overlay while it shows the screen. */
export const BOOT_CRASH_ATTRIBUTE = "data-boot-crash";

/**
 * The path goes into the attribute unescaped, so pass constants only.
 */
const icon = (path: string) =>
  `<svg width="14" height="14" viewBox="0 0 14 14" fill="none" stroke="currentColor" stroke-width="1.3" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true"><path d="${path}"/></svg>`;

const ICON_RETRY = icon("M12 7a5 5 0 1 1-1.5-3.6M12 1.5V4H9.5");
const ICON_COPY = icon("M5 5h7v7H5zM9 5V2H2v7h3");
const ICON_CHECK = icon("M2.5 7.5l3 3 6-7");

/** The English texts: the page may have failed before it had a language. */
export function errorScreenModel({
  message,
  stack,
  componentStack,
}: ErrorReport): ErrorScreenModel {
  // A blank message gets the fallback, since it is empty after trimming. The stacks only turn
  // undefined into null, so an empty string stays one.
  return {
    title: "Something went wrong",
    message: message?.trim() || "An unexpected error occurred",
    stack: stack ?? null,
    componentStack: componentStack ?? null,
    retryLabel: "Retry",
    copyLabel: "Copy",
    copiedLabel: "Copied",
  };
}

/**
 * The buttons carry no handlers, only data-error-retry and data-error-copy, by which the code that
 * puts this into a page can find them.
 */
export function errorScreenHtml(model: ErrorScreenModel): string {
  return `<div class="error-screen"><div class="error-screen-fg"><div class="error-screen-content"><div class="error-screen-glyph">!</div><h2 class="error-screen-title">${escapeErrorScreenHtml(model.title)}</h2><p class="error-screen-message">${escapeErrorScreenHtml(model.message)}</p><div class="error-screen-actions"><button type="button" class="error-screen-btn error-screen-btn-primary" data-error-retry>${ICON_RETRY}${escapeErrorScreenHtml(model.retryLabel)}</button><button type="button" class="error-screen-btn error-screen-btn-secondary" data-error-copy>${errorScreenCopyButtonHtml(model, false)}</button></div></div>${stackBlockHtml(model.stack, model.componentStack)}</div></div>`;
}

/**
 * Gives only the inside of the button, so its content can be swapped after copying while the
 * element stays.
 */
export function errorScreenCopyButtonHtml(model: ErrorScreenModel, copied: boolean): string {
  return copied
    ? ICON_CHECK + escapeErrorScreenHtml(model.copiedLabel)
    : ICON_COPY + escapeErrorScreenHtml(model.copyLabel);
}

/**
 * Plain text, not for use as HTML. The "Stack:" heading stays even without a stack, while the
 * component stack's heading goes with its content.
 */
export function errorScreenCopyText({ message, stack, componentStack }: ErrorScreenModel): string {
  const text = `Error: ${message}\n\nStack:\n${stack ?? ""}`;
  return componentStack ? `${text}\n\nComponent stack:\n${componentStack}` : text;
}

export function stackBlockHtml(stack: string | null, componentStack: string | null): string {
  const line = (content: string) => `<div class="error-screen-line">${content}</div>`;
  // Empty lines go before the index is taken, so the error's type is looked for in the first line
  // that has content.
  const lines = (stack ?? "").split("\n").filter(Boolean);
  if (!lines.length && !componentStack) return "";
  const stackHtml = lines.map((text, index) => line(stackLineHtml(text, index === 0))).join("");
  // No line here counts as first, since a component stack does not open with an error's type.
  // Trimming removes the line break it may begin with.
  const componentHtml = componentStack
    ? `<div class="error-screen-section">Component stack</div>${componentStack
        .trim()
        .split("\n")
        .map((text) => line(stackLineHtml(text, false)))
        .join("")}`
    : "";
  return `<div class="error-screen-details"><pre class="error-screen-stack">${stackHtml}${componentHtml}</pre></div>`;
}

/** Colours a line of a stack: the error's type, the functions and where they stand. */
export function stackLineHtml(line: string, isFirst: boolean): string {
  // Each piece is escaped here, after the line has been cut. Escaping before would shift the
  // positions and could cut through an entity.
  const span = (part: string, text: string) =>
    `<span class="error-screen-${part}">${escapeErrorScreenHtml(text)}</span>`;

  if (isFirst) {
    const colon = line.indexOf(":");
    // Without a colon, or with one at the very start, there is no type to colour. "TypeError: x"
    // is cut at 9, and the colon goes with the message.
    if (colon < 1) return span("msg", line);
    return span("type", line.slice(0, colon)) + span("msg", line.slice(colon));
  }

  const trimmed = line.trim();
  if (!trimmed.startsWith("at ")) return span("dim", line);
  const frame = trimmed.slice(3);
  const start = `${span("indent", "")}${span("at", "at")} `;
  const parenthesis = frame.indexOf("(");
  // A frame without a function name is all location.
  if (parenthesis < 1) return start + span("loc", frame);
  const name = frame.slice(0, parenthesis).trim();
  // Leaves out the last character, taken to be the closing parenthesis: "load (b.js:1:2)" gives
  // "load" and "b.js:1:2".
  const location = frame.slice(parenthesis + 1, -1);
  return `${start}${span("fn", name)} ${span("dim", "(")}${span("loc", location)}${span("dim", ")")}`;
}

/**
 * The ampersand must come first, or "<" would become "&amp;lt;" and show as "&lt;".
 */
export function escapeErrorScreenHtml(text: string): string {
  return text
    .replaceAll("&", "&amp;")
    .replaceAll("<", "&lt;")
    .replaceAll(">", "&gt;")
    .replaceAll('"', "&quot;");
}
