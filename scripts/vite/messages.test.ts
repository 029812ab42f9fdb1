import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { messageKey } from "#shared/locale/message-key.ts";
import { messageMacros } from "./messages.ts";

test("a text keeps its context in a build for users, which runs nothing that lies among temporary files", async () => {
  const temporary = mkdtempSync(join(tmpdir(), "messages-"));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(temporary, { recursive: true });
  });
  vi.stubEnv("TMPDIR", temporary);
  vi.stubEnv("NODE_ENV", "production");
  const { transform } = messageMacros() as unknown as {
    transform: { handler(code: string, id: string): Promise<{ code: string }> };
  };
  const source = `import { msg } from "@lingui/core/macro";
    export const menu = msg({ message: "Menu", context: "restaurant" });`;
  const { code } = await transform.handler(source, "/menu.ts");
  expect(code).toContain(`id: "${messageKey(["Menu"], "restaurant")}"`);
  expect(readdirSync(temporary)).toEqual([]);
});
