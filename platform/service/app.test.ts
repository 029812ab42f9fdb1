import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createService } from "./app.ts";
import { createTestClock } from "./clock.ts";
import { Database } from "./database.ts";
import { readSettings } from "./settings.ts";

test("tells people of an unexpected error only what they can mend, and the log its cause", async () => {
  let cause = new Error("cause");
  const log = vi.spyOn(console, "error").mockReturnValue();
  const dataFolder = mkdtempSync(join(tmpdir(), "app-"));
  onTestFinished(() => rmSync(dataFolder, { recursive: true }));
  const { app, close } = createService({
    clock: createTestClock("manual"),
    database: new Database(":memory:"),
    dataFolder,
    settings: readSettings({}, 0),
    print: () => {},
    pages: () => {
      throw cause;
    },
  });
  close();
  const answer = await app.request("/");
  expect(answer.status).toBe(500);
  expect(await answer.json()).toMatchObject({ error: expect.not.stringContaining("cause") });
  const toPerson = await app.request("/", { headers: { Accept: "text/html" } });
  expect(await toPerson.text()).toContain("<h1>The service failed; its log says why.</h1>");
  expect(log).toHaveBeenCalledWith(expect.stringContaining("cause"));

  cause = Object.assign(new Error("write"), { code: "ENOSPC" });
  expect(await (await app.request("/")).json()).toMatchObject({
    error: "The disk of the service is full.",
  });
});
