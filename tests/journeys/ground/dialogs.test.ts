import { buildSync } from "esbuild";
import type { Page } from "playwright-core";
import { expect } from "vitest";
import type { MemoryDialog } from "#shared/runtime/platforms/bridge/memory-dialog.ts";
import type { MemoryQuit } from "#shared/runtime/platforms/bridge/memory-quit.ts";
import { noLosses } from "#shared/types/shell-dialogs.ts";
import { journey } from "../journey.ts";

const contents = `
  import { MemoryDialog } from "./memory-dialog.ts";
  import { MemoryQuit } from "./memory-quit.ts";
  window.tovane = { quit: new MemoryQuit(), dialog: new MemoryDialog() };`;
const bridgeScript = buildSync({
  stdin: { contents, resolveDir: "shared/runtime/platforms/bridge" },
  bundle: true,
  write: false,
}).outputFiles[0]?.text;

async function openOnBridge(page: Page) {
  await page.addInitScript({ content: bridgeScript });
  await page.goto("/");
  await page.getByLabel("Email").click();
  return page.evaluateHandle(() => window.tovane as { quit: MemoryQuit; dialog: MemoryDialog });
}

journey("asks before quitting, and answers the shell once each time", async ({ page }) => {
  const shell = await openOnBridge(page);
  const dialog = page.getByRole("dialog");
  for (const answer of [
    () => page.keyboard.press("Escape"),
    () => dialog.getByRole("button", { name: "Close window" }).click(),
    () => dialog.getByRole("button", { name: "Quit Tovane" }).click(),
  ]) {
    const request = { windowCount: 3, ...noLosses };
    await shell.evaluate(({ quit }, request) => quit.requests.send(request), request);
    await dialog.getByText("All 3 windows will close").waitFor();
    await answer();
    await dialog.waitFor({ state: "detached" });
  }
  const answers = await shell.evaluate(({ quit }) => quit.answers);
  expect(answers).toEqual(["cancel", "close-window", "quit-app"]);
});

journey("gives each question of an extension its own answer", async ({ page }) => {
  const shell = await openOnBridge(page);
  await shell.evaluate(({ dialog }) => {
    dialog.requests.send({ id: "a", message: "Reset?", buttons: ["Reset", "Keep"] });
    dialog.requests.send({ id: "b", message: " ", detail: "Sure?" });
  });
  const dialog = page.getByRole("dialog");
  await dialog.getByRole("button", { name: "Keep" }).waitFor();
  await dialog.getByRole("button", { name: "Reset" }).click();
  await dialog.getByText("Sure?").waitFor();
  await dialog.getByRole("button", { name: "OK" }).waitFor();
  await page.keyboard.press("Escape");
  await dialog.waitFor({ state: "detached" });
  expect(await shell.evaluate(({ dialog }) => dialog.answers)).toEqual([
    { id: "a", accepted: true },
    { id: "b", accepted: false },
  ]);
});
