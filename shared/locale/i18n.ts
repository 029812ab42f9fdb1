import { I18n, type MessageDescriptor, type MessageOptions, setupI18n } from "@lingui/core";
import { createAtom } from "mobx";
import { DEFAULT_LOCALE } from "./supported-locales.ts";

export type { MessageDescriptor };

// English needs no catalogue: its texts stand in the code that shows them.
const english = { locale: DEFAULT_LOCALE, messages: { [DEFAULT_LOCALE]: {} } };
const fallback = setupI18n(english);

const language = createAtom("language");

/**
 * What the active catalogue lacks is shown in English, with the plurals of English. Whoever reads the locale or a
 * text observes the language.
 */
class PageI18n extends I18n {
  override get locale(): string {
    language.reportObserved();
    return super.locale;
  }

  override _(
    message: MessageDescriptor | string,
    values?: Record<string, unknown>,
    options?: MessageOptions,
  ): string {
    const id = typeof message === "string" ? message : message.id;
    const isKnown = this.locale === DEFAULT_LOCALE || id in this.messages;
    // Both forms of a message are one overload to the compiler, and one argument to lingui.
    const text = message as string;
    return isKnown ? super._(text, values, options) : fallback._(text, values, options);
  }
}

/** The one instance of a page; the message macros use it too. */
export const i18n: I18n = new PageI18n(english);
i18n.on("change", () => language.reportChanged());

export function translate(descriptor: MessageDescriptor): string {
  return i18n._(descriptor);
}
