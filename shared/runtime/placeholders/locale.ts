/*
 * Reads the active locale from the shared `i18n` object at each access, so no copy can go stale.
 */
import { i18n } from "../../locale/i18n.ts";
import { EmptyModule } from "../runtime-module.ts";

export class LocalePlaceholder extends EmptyModule {
  get currentLocale(): string {
    return i18n.locale;
  }
}
