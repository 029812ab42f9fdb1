import type { AppRuntime } from "../../app-runtime.ts";
import type { UnsentEntries } from "../../ground/unsent/unsent-entries.ts";

export interface TypedAddress {
  text: string;
  /** Of the page above which it was typed. */
  url: string;
}

/** What was typed into address fields and not opened, by the id of the page. */
export function typedAddressesOf({ session, unsent }: AppRuntime): UnsentEntries<TypedAddress> {
  return unsent.entriesOf(`${session.user?.id}`, "addresses");
}
