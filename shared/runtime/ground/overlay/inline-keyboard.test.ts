// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import { InlineKeyboard, inlineLayerAttribute } from "./inline-keyboard.ts";

afterEach(() => document.body.replaceChildren());

// Panel "a" was never noted as open, so its close takes the path for panels that are not
// interactive: focus goes back only if it is nowhere by then.
test("gives the focus back when it goes with a panel that did not ask for it", async () => {
  const field = document.body.appendChild(document.createElement("input"));
  const layer = document.body.appendChild(document.createElement("div"));
  layer.setAttribute(inlineLayerAttribute, "1");
  const [search, other] = ["search", "other"].map(() =>
    layer.appendChild(document.createElement("input")),
  );
  // Must exist before the first `focus()`, since it learns the page's focus from the document's
  // events.
  const keyboard = new InlineKeyboard();
  const close = () => keyboard.noteEvent({ type: "panel:close", panelId: "a", reason: "escape" });

  field.focus();
  other?.focus();
  close();
  // Lets the later, timed check run as well; `other` still has the focus, so neither check may
  // move it.
  await new Promise((resolve) => setTimeout(resolve));
  expect(document.activeElement).toBe(other);

  search?.focus();
  close();
  search?.remove();
  // In the task of the key that closes it: the next key may wait already.
  await Promise.resolve();
  expect(document.activeElement).toBe(field);
});

test("puts the caret back into a text of the page", async () => {
  const text = document.body.appendChild(document.createElement("div"));
  text.contentEditable = "true";
  text.tabIndex = 0;
  text.textContent = "Half a word";
  const layer = document.body.appendChild(document.createElement("div"));
  layer.setAttribute(inlineLayerAttribute, "1");
  const search = layer.appendChild(document.createElement("input"));
  const keyboard = new InlineKeyboard();

  text.focus();
  // Set after the field got the focus, so offset 4, behind "Half", is only known if the place is
  // recorded again when the focus leaves. By the close the selection is already gone.
  document.getSelection()?.collapse(text.firstChild, 4);
  search.focus();
  // As a browser does once a field has the caret.
  document.getSelection()?.removeAllRanges();
  keyboard.noteEvent({ type: "panel:close", panelId: "a", reason: "escape" });
  search.remove();
  await vi.waitFor(() => expect(document.activeElement).toBe(text));
  expect(document.getSelection()?.anchorOffset).toBe(4);
});
