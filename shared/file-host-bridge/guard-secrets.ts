import type { PostToHost, PreviewHostMessage } from "./preview-messages.ts";

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

/**
 * No form sends what was typed into a secret field: it is held until the host has put the secrets away,
 * and sends the references to them. Without these it stays unsent, and the host says so.
 */
export function guardSecrets(post: PostToHost) {
  const held = new Map<
    number,
    { form: HTMLFormElement; send(refs: Record<string, unknown>): void }
  >();
  const references = new WeakMap<Field, string>();
  let lastId = 0;
  let released: HTMLFormElement | null = null;

  const secretFieldsOf = (form: HTMLFormElement) =>
    Array.from(
      document.querySelectorAll<Field>('[data-tovane-secret], input[type="password" i]'),
    ).filter((field) => field.form === form && field.value !== references.get(field));

  const fill = (field: Field, reference: string) => {
    field.value = reference;
    // A field for numbers or dates takes no such text, and a list only what it offers.
    if (field.value !== reference && field instanceof HTMLInputElement) field.type = "text";
    if (field instanceof HTMLSelectElement) field.add(new Option(reference));
    field.value = reference;
    references.set(field, reference);
  };

  const send = (form: HTMLFormElement, submitter: HTMLElement | null) => {
    // The user's values were valid; a reference need not match the pattern of its field.
    const { noValidate } = form;
    form.noValidate = true;
    released = form;
    form.requestSubmit(submitter?.isConnected ? submitter : null);
    released = null;
    form.noValidate = noValidate;
  };

  document.addEventListener(
    "submit",
    (event) => {
      const form = event.target as HTMLFormElement;
      if (form === released) return;
      const fields = secretFieldsOf(form);
      if (!fields.length) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      if (Array.from(held.values()).some((other) => other.form === form)) return;

      const nameOf = (field: Field) => field.name || field.id || `field ${fields.indexOf(field)}`;
      const id = ++lastId;
      held.set(id, {
        form,
        send(refs) {
          if (!fields.every((field) => refs[nameOf(field)])) return;
          for (const field of fields) fill(field, JSON.stringify(refs[nameOf(field)]));
          send(form, event.submitter);
        },
      });
      const secrets = Object.fromEntries(fields.map((field) => [nameOf(field), field.value]));
      post({ type: "tovane-vault", id, secrets });
    },
    true,
  );

  addEventListener("message", ({ data, source }: MessageEvent<PreviewHostMessage | null>) => {
    if (source !== parent || data?.type !== "tovane-vault-response") return;
    const request = held.get(data.id);
    held.delete(data.id);
    request?.send(data.refs ?? {});
  });
}
