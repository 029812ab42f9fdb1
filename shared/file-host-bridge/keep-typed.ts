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
  /** Fields, and what they are known by: a page may draw them anew, or others before them. */
  const changed = new Set<Field | string>();

  const isChoice = ({ type }: Field) => type === "checkbox" || type === "radio";
  const isKept = (field: Field) =>
    !secrets.has(field) && !field.matches(secret) && field.type !== "file";

  /** Several may share a name, such as the buttons of a radio group. */
  const keyedFields = () => {
    const counts = new Map<string, number>();
    return Array.from(document.querySelectorAll<Field>("input, textarea, select"), (field) => {
      const name = field.name || field.id;
      // Lists get new lines, by which their boxes have other numbers. The label of a text may count its letters.
      const labels = isChoice(field)
        ? Array.from(field.labels ?? [], (one) => one.textContent)
        : [];
      const words = labels.join(" ").replace(/\s+/g, " ").trim().slice(0, 100);
      const known = words ? `${field.name}: ${words}` : name;
      const place = counts.get(known) ?? 0;
      counts.set(known, place + 1);
      return { field, name, known, place, key: `${place} ${known}` };
    });
  };

  const typedFields = () => {
    const fields: TypedField[] = [];
    for (const { field, key, ...names } of keyedFields()) {
      if (!isKept(field) || !(changed.has(field) || changed.has(key))) continue;
      changed.add(field).add(key);
      const value = isChoice(field) ? (field as HTMLInputElement).checked : field.value;
      fields.push({ ...names, value });
    }
    return fields;
  };
  const tell = () => post({ type: "tovane-preview-typed", fields: typedFields() });

  document.addEventListener("input", ({ target }) => {
    if (!(target instanceof Element) || !target.matches("input, textarea, select")) return;
    // One whose text is shown for a moment is still a secret.
    if (target.matches(secret)) secrets.add(target);
    if (!isKept(target as Field)) return;
    changed.add(target as Field);
    tell();
  });
  // A button of the page may empty its fields, which causes no event. To tell of none would forget what was kept.
  const tellIfAny = () => {
    const fields = typedFields();
    if (fields.length > 0) post({ type: "tovane-preview-typed", fields });
  };
  document.addEventListener("click", () => setTimeout(tellIfAny), true);
  // A page may go on with its form: "Calculate" leaves the fields as they are, and "Add" may empty them.
  document.addEventListener("submit", tell);
  document.addEventListener("reset", () => {
    changed.clear();
    tell();
  });

  addEventListener("message", ({ data, source }: MessageEvent<PreviewHostMessage | null>) => {
    if (source !== parent || data?.type !== "tovane-preview-typed") return;
    const fields = keyedFields();
    for (const { name, known, place, value } of data.fields) {
      // Earlier versions have counted all by their names, also boxes.
      const alike = fields.filter((one) =>
        known === undefined ? one.name === name : one.known === known,
      );
      const field = alike[place]?.field;
      if (!field || changed.has(field) || !isKept(field)) continue;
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
