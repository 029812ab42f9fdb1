import type { PageWord } from "./watch-page.ts";

/** Runs in the store of extensions: a press on its button asks the program, and the button waits for what becomes of it. */
export function takeOverStoreButton() {
  const { tellProgram } = globalThis as unknown as { tellProgram(text: string): void };
  let giveBack = () => {};
  Object.assign(globalThis, { __tovaneResetExtensionInstallButton: () => giveBack() });

  const take = (event: MouseEvent) => {
    const button = event.target instanceof Element && event.target.closest("button");
    const [, extensionId] = /\/detail\/[^/]+\/([a-z]{32})(?![^/])/.exec(location.pathname) ?? [];
    // "Add to Chrome" has other words in each language, but for the name.
    if (!button || !extensionId || !/chrome|tovane/i.test(button.textContent)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    const content = Array.from(button.childNodes);
    button.replaceChildren("Installing...");
    button.disabled = true;
    button.dataset.tovaneHijacked = "true";
    giveBack = () => {
      button.replaceChildren(...content);
      button.disabled = false;
      delete button.dataset.tovaneHijacked;
      giveBack = () => {};
    };
    const name = document.querySelector("h1")?.textContent ?? "";
    const word: PageWord = { type: "install", extension: { extensionId, name } };
    tellProgram(JSON.stringify(word));
  };
  addEventListener("click", take, true);
}
