import type { PageWord } from "./watch-page.ts";

/** For a document without an address, of which nothing takes what is typed. */
export function tellFirstLetters() {
  if (window.top !== window || location.href !== "about:blank") return;
  const { tellProgram } = globalThis as unknown as { tellProgram(text: string): void };
  let text = "";
  const listening = new AbortController();
  const listen = (name: "keydown" | "keypress", change: (key: string) => string) =>
    addEventListener(
      name,
      ({ isTrusted, key }) => {
        if (!isTrusted || (document.activeElement ?? document.body) !== document.body) return;
        const word: PageWord = { type: "first-letters", text: change(key) };
        if (word.text !== text) tellProgram(JSON.stringify(word));
        text = word.text;
      },
      { signal: listening.signal },
    );
  listen("keypress", (key) => (key === "Enter" ? text : text + key));
  listen("keydown", (key) => {
    // What comes after them is for another field.
    if (/^(Enter|Escape|Tab)$/.test(key)) listening.abort();
    return key === "Backspace" ? text.slice(0, -1) : text;
  });
}

/**
 * Into the first field that takes the keyboard, and nowhere else. No key is pressed, so nothing is sent or agreed to. The page
 * may have led on to another site by now, for which they are not.
 */
export function writeFirstLetters(letters: string, site: string) {
  if (location.origin !== site) return;
  const patienceMs = 500;
  let text = letters;
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  const end = () => listening.abort();
  const write = () => {
    const field = document.activeElement;
    if (!(field instanceof HTMLElement) || !field.matches(":read-write")) return;
    end();
    const isField = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement;
    const later = isField && field.value !== field.defaultValue ? field.value : "";
    if (later) (field as HTMLInputElement).select();
    document.execCommand("insertText", false, text + later);
  };
  const endSoon = () => setTimeout(end, patienceMs);
  addEventListener("focusin", write, options);
  addEventListener("pointerdown", end, options);
  addEventListener(
    "keydown",
    ({ key }) => [...key].length > 1 && key !== "Shift" && end(),
    options,
  );
  const keep = ({ isTrusted, key }: KeyboardEvent) => {
    if (isTrusted) text += key;
  };
  addEventListener("keypress", keep, options);
  if (document.readyState === "complete") endSoon();
  else addEventListener("load", endSoon, options);
  write();
}
