/*
 * Holds the list of service texts against the service's source code, and follows a refusal through
 * `expectOkResponse` to the words the user reads.
 */
import { readdirSync, readFileSync } from "node:fs";
import { afterEach, expect, test } from "vitest";
import { activateLocale } from "#shared/locale/catalogs.ts";
import { expectOkResponse } from "./responses.ts";
import { serviceTexts } from "./service-texts.ts";

// The active locale outlives a test, and the second one switches to German.
afterEach(() => activateLocale("en"));

test("the service still words its refusals as the catalogues do", () => {
  // Relative to the working directory, so the tests have to run from the folder that holds
  // `platform`.
  const folder = "platform/service/";
  const files = readdirSync(folder, { recursive: true, encoding: "utf8" });
  const code = files
    .filter((file) => file.endsWith(".ts") && !file.endsWith(".test.ts"))
    .map((file) => readFileSync(folder + file, "utf8"))
    .join("\n");
  // The text must stand there whole and in double quotes; one that was reworded shows up in the
  // failure.
  const unknown = serviceTexts.filter(({ message }) => !code.includes(`"${message}"`));
  expect(unknown).toEqual([]);
});

test("a refusal is told in the page's language, and in English if the catalogue lacks it", async () => {
  const refusal = (error: string) =>
    expectOkResponse(Response.json({ error }, { status: 400 })).catch(({ message }) => message);
  await activateLocale("de");
  expect(await refusal("Wrong or expired code")).toBe("Falscher oder abgelaufener Code");
  expect(await refusal("Never {heard} of")).toBe("Never {heard} of");
});
