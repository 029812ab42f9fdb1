/*
 * Builds a localized list of what a repository still holds back: uncommitted changes, commits not
 * pushed, and files with unsaved text. The first two counts come with the item passed in, and the
 * third is taken from the runtime's unsaved edits at each call.
 */
import { plural } from "@lingui/core/macro";
import { joinList } from "../../../locale/lists.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { DriveItem } from "../drive/drive-items.ts";
import { unsavedEditsOf } from "../open-file/unsaved-edits.ts";

type Repository = Pick<DriveItem, "id" | "uncommittedCount" | "commitsAhead">;

/** What lies in no other place than the checkout of a repository, or in this client; empty when nothing does. */
export function openWorkText(
  runtime: AppRuntime,
  { id, uncommittedCount = 0, commitsAhead = 0 }: Repository,
): string {
  const edits = unsavedEditsOf(runtime)?.ids() ?? [];
  // The colons on both sides keep ids apart that contain each other: for "12", a key with ":12:"
  // counts, one with ":123:" doesn't.
  const unsavedCount = edits.filter((key) => key.includes(`:${id}:`)).length;
  const work = [
    uncommittedCount > 0 &&
      plural(uncommittedCount, { one: "# uncommitted change", other: "# uncommitted changes" }),
    commitsAhead > 0 &&
      plural(commitsAhead, {
        one: "# commit that is not pushed",
        other: "# commits that are not pushed",
      }),
    unsavedCount > 0 &&
      plural(unsavedCount, {
        one: "# file with unsaved text",
        other: "# files with unsaved text",
      }),
  ];
  // A count of zero has left `false` in its place, which must not reach the joined text.
  return joinList(work.filter((part) => part !== false));
}
