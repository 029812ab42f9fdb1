/*
 * Checks title and detail together, for errors that ask for a repair and errors that do not.
 */
import { expect, test } from "vitest";
import { lifecycleErrorDetail, lifecycleErrorTitle } from "./lifecycle-errors.ts";

test.each([
  ["Please request an explicit repair.", "Needs repair"],
  ["No room on the host", "Wake failed"],
  // A repair would not mend the token.
  ["machine token rejected by server: daemon_repair_required", "Wake failed"],
])("%j is told as %j", (error, title) => {
  expect(lifecycleErrorTitle(error)).toBe(title);
  // The raw error is the detail exactly where the title is "Wake failed".
  expect(lifecycleErrorDetail(error) === error).toBe(title === "Wake failed");
});
