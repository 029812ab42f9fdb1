/*
 * Pins where sizes change their unit, and that gigabytes are the largest.
 */
import { expect, test } from "vitest";
import { formatSize } from "./number-texts.ts";

test.each([
  [1023, "1023 B"],
  [1536, "1.5 KB"],
  [1024 ** 2, "1.0 MB"],
  [3 * 1024 ** 4, "3072.0 GB"],
])("%i bytes are %s", (bytes, text) => expect(formatSize(bytes)).toBe(text));
