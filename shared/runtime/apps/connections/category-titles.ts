/*
 * Gives the title of a connector category, translated at the time of the call, or one made from
 * the key when the table lacks it.
 */
import type { MessageDescriptor } from "@lingui/core";
import { msg } from "@lingui/core/macro";
import { translate } from "../../../locale/i18n.ts";
import { spaced } from "./connector-item.ts";

const titles: Record<string, MessageDescriptor> = {
  communication: msg`Communication`,
  data: msg`Data`,
  design: msg`Design`,
  development: msg`Development`,
  finance: msg`Finance`,
  home: msg({ message: "Home", context: "category" }),
  other: msg`Other`,
  productivity: msg`Productivity`,
  reading: msg({ message: "Reading", context: "category" }),
  sales: msg`Sales`,
  storage: msg`Storage`,
  work: msg({ message: "Work", context: "category" }),
};

/** The service can add categories of which this program has no name. */
export function categoryTitle(key: string): string {
  const title = titles[key];
  // The pattern takes the first character and each one after a space, so a spaced text "home
  // office" becomes "Home Office".
  return title ? translate(title) : spaced(key).replace(/(^| )./g, (start) => start.toUpperCase());
}
