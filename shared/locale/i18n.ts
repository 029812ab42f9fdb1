import {
  I18n,
  type MessageDescriptor as LinguiMessage,
  type MessageOptions,
  setupI18n,
} from "@lingui/core";
import { createAtom } from "mobx";
import { messageKey } from "./message-key.ts";
import { DEFAULT_LOCALE } from "./supported-locales.ts";

/** A text that is still to be translated, as `msg` makes it. */
export type MessageDescriptor = Omit<LinguiMessage, "id">;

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
    given: LinguiMessage | string,
    values?: Record<string, unknown>,
    options?: MessageOptions,
  ): string {
    // `Trans` hands over the parts of a message one by one.
    const message =
      typeof given === "object" ? given : { id: given, message: options?.message, values };
    if (this.locale === DEFAULT_LOCALE) return super._(message);
    const key = message.id ?? messageKey(message.message);
    return key in this.messages ? super._(key, message.values) : fallback._(message);
  }
}

/** The one instance of a page; the message macros use it too. */
export const i18n: I18n = new PageI18n(english);
i18n.on("change", () => language.reportChanged());

export function translate(descriptor: MessageDescriptor): string {
  return i18n._(descriptor as LinguiMessage);
}

/** A text that arrives in English, in the page's language if the catalogue has it. */
export function translateKnown(text: string): string {
  const key = messageKey([text]);
  return key in i18n.messages ? i18n._(key) : text;
}
