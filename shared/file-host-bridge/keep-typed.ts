import type { PostToHost, PreviewHostMessage, TypedField } from "./preview-messages.ts";

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

/**
 * A host drops a document that is scrolled far away. So it keeps what was typed, but for secrets, and the next
 * load takes that back.
 */
export function keepTyped(post: PostToHost) {
  const secret =
    '[data-tovane-secret], [type="password" i], [autocomplete*="password" i], [autocomplete*="cc-" i], [autocomplete*="one-time" i]';
  const secrets = new WeakSet<Element>(document.querySelectorAll(secret));
  const changed = new Set<Field>();

  /** Several may share a name, such as the buttons of a radio group. */
  const keyedFields = () => {
    const counts = new Map<string, number>();
    return Array.from(document.querySelectorAll<Field>("input, textarea, select"), (field) => {
      const name = field.name || field.id;
      const place = counts.get(name) ?? 0;
      counts.set(name, place + 1);
      return { field, name, place };
    });
  };
  const isChoice = ({ type }: Field) => type === "checkbox" || type === "radio";

  const tell = () => {
    const fields: TypedField[] = [];
    for (const { field, name, place } of keyedFields()) {
      if (!changed.has(field)) continue;
      const value = isChoice(field) ? (field as HTMLInputElement).checked : field.value;
      fields.push({ name, place, value });
    }
    post({ type: "tovane-preview-typed", fields });
  };

  document.addEventListener("input", ({ target }) => {
    if (!(target instanceof Element) || !target.matches("input, textarea, select")) return;
    // One whose text is shown for a moment is still a secret.
    if (target.matches(secret)) secrets.add(target);
    if (secrets.has(target) || (target as Field).type === "file") return;
    changed.add(target as Field);
    tell();
  });
  // A page may go on with its form: "Calculate" leaves the fields as they are, and "Add" may empty them.
  document.addEventListener("submit", tell);
  document.addEventListener("reset", () => {
    changed.clear();
    tell();
  });

  addEventListener("message", ({ data, source }: MessageEvent<PreviewHostMessage | null>) => {
    if (source !== parent || data?.type !== "tovane-preview-typed") return;
    const fields = keyedFields();
    for (const { name, place, value } of data.fields) {
      const field = fields.find((one) => one.name === name && one.place === place)?.field;
      const isOpen = field && !changed.has(field) && !secrets.has(field) && field.type !== "file";
      if (!isOpen) continue;
      if (typeof value === "string") field.value = value;
      else (field as HTMLInputElement).checked = value;
      changed.add(field);
      // The document may work with it. A "change" could send the form.
      field.dispatchEvent(new Event("input", { bubbles: true }));
    }
  });

  let hasAsked = false;
  const ask = () => {
    if (hasAsked || keyedFields().length === 0) return;
    hasAsked = true;
    post({ type: "tovane-preview-typed" });
  };
  ask();
  // Some documents make their form by themselves.
  addEventListener("load", ask);
}
