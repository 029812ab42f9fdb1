import { i18n, type MessageDescriptor } from "@lingui/core";
import { DEFAULT_LOCALE } from "./supported-locales.ts";

// English needs no catalogue: its texts stand in the code that shows them.
i18n.load(DEFAULT_LOCALE, {});
i18n.activate(DEFAULT_LOCALE);

export type { MessageDescriptor };
export { i18n };

export function translate(descriptor: MessageDescriptor): string {
  return i18n._(descriptor);
}
