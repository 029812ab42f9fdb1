import type { TypedField } from "../../../file-host-bridge/preview-messages.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { UnsentEntries } from "../../ground/unsent/unsent-entries.ts";

interface TypedForm {
  fields: readonly TypedField[];
}

export interface DocumentTyping {
  read(): readonly TypedField[];
  keep(fields: readonly TypedField[]): void;
}

/**
 * Keeps what the user types into a document, but for what is marked private: its frame goes when its message is
 * scrolled far away, and begins anew when the file changes. `uri` names the file, as its preview does if it has one.
 */
export function documentTyping(runtime: AppRuntime, uri: string): DocumentTyping {
  const forms = typedFormsOf(runtime);
  const id = typedFormId(runtime, uri);
  return {
    read: () => forms.get(id)?.fields ?? [],
    keep: (typed) => {
      const preview = runtime.preview.files?.getPreview(uri);
      const secrets = preview?.fields.filter(({ isSecret }) => isSecret) ?? [];
      const fields = typed.filter((field) => !secrets.some(({ name }) => name === field.name));
      if (fields.length > 0) forms.put(id, { fields });
      else if (forms.get(id)) forms.remove(id);
    },
  };
}

export function typedFormsOf({ session, unsent }: AppRuntime): UnsentEntries<TypedForm> {
  return unsent.entriesOf(`${session.user?.id}`, "forms");
}

export function typedFormId({ space }: AppRuntime, uri: string): string {
  return `${space.currentSpaceId}:${uri}`;
}
