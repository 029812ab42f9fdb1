import type { Page } from "playwright-core";
import { expect, vi } from "vitest";
import { copyingJourney, journey } from "../journey.ts";

journey.override({ gallerySections: ["Buttons", "Dialogs", "Keys", "Menus", "Panels", "Preview"] });
copyingJourney.override({ gallerySections: ["Keys", "Panels"] });

const toast = (page: Page, text: string) => page.getByRole("listitem").filter({ hasText: text });

const readClipboard = (page: Page) => page.evaluate(() => navigator.clipboard.readText());

async function showToast(page: Page, type: string, message: string) {
  await page.getByLabel("Type").selectOption(type);
  await page.getByLabel("Message").fill(message);
  await page.getByLabel("Duration").fill("0");
  await page.getByRole("button", { name: "Show", exact: true }).click();
}

journey("loads what draws panels with the first toast", async ({ page }) => {
  const loaded: string[] = [];
  page.on("request", (request) => loaded.push(request.url()));
  const overlayCode = () => loaded.filter((url) => url.includes("overlay"));
  await page.goto("/");
  await page.getByLabel("Email").click();
  expect(overlayCode()).toEqual([]);

  await page.evaluate(() => window.__TOVANE_RUNTIME__?.toast.success("Saved"));
  await toast(page, "Saved").waitFor();
  expect(overlayCode()).toHaveLength(1);
});

journey("takes no word for a menu that comes too late", async ({ gallery, context }) => {
  let load = () => {};
  const mayLoad = new Promise<void>((resolve) => {
    load = resolve;
  });
  await context.route(/inline-overlay-host/, async (route) => {
    await mayLoad;
    await route.continue();
  });
  const button = gallery.getByRole("button", { name: "Menu", exact: true });
  const field = gallery.getByLabel("Message");
  await button.click();
  await gallery.keyboard.press("Escape");
  await gallery.getByRole("log").getByText("panel:close escape").waitFor();
  await button.click();
  await field.fill("");
  await field.click();
  await gallery.keyboard.type("Half a ");
  load();
  await gallery.locator("[data-inline-overlay-host]").waitFor({ state: "attached" });
  await gallery.keyboard.type("word");
  expect(await field.inputValue()).toBe("Half a word");
  expect(await gallery.getByRole("menu").count()).toBe(0);
});

copyingJourney("leaves the page usable beside a toast", async ({ gallery }) => {
  await gallery.getByRole("button", { name: "Open layer" }).click();
  const message = `Could not ${"save ".repeat(38)}`;
  await showToast(gallery, "error", message);

  const error = toast(gallery, "Could not");
  await error.getByText(`${message.slice(0, 79)}...`, { exact: true }).waitFor();
  await error.getByRole("button", { name: "Copy" }).click();
  await vi.waitFor(async () => expect(await readClipboard(gallery)).toBe(message));

  await gallery.keyboard.press("Escape");
  await gallery.getByRole("log").getByText("layer: closed by Escape").waitFor();
  const box = await error.boundingBox();
  if (!box) throw new Error("The toast is gone");
  const beside = await gallery.evaluate(
    ([x, y]) => document.elementFromPoint(x, y)?.closest("#root")?.id,
    [box.x - 2, box.y + box.height / 2] as const,
  );
  expect(beside).toBe("root");
});

journey("a toast also goes where the pointer rests", async ({ gallery }) => {
  await gallery.getByLabel("Duration").fill("1500");
  await gallery.getByRole("button", { name: "Show", exact: true }).focus();
  const { width, height } = gallery.viewportSize() ?? { width: 0, height: 0 };
  await gallery.mouse.move(width - 100, height - 40);
  await gallery.keyboard.press("Enter");
  const shown = gallery.locator("[data-sonner-toast]");
  await shown.and(gallery.locator(":hover")).waitFor();
  await shown.waitFor({ state: "detached" });
});

journey(
  "a tooltip follows the pointer and the keyboard, one at a time",
  async ({ gallery, expect }) => {
    const small = gallery.getByRole("button", { name: "Small", exact: true });
    const large = gallery.getByRole("button", { name: "Large, below" });
    const shown = () => gallery.getByRole("tooltip").allInnerTexts();
    await small.hover();
    await expect.poll(shown).toEqual([expect.stringContaining("Saves the document")]);
    await small.click();
    await expect.poll(shown).toEqual([]);
    await gallery.keyboard.press("Tab");
    await expect.poll(shown).toEqual([expect.stringContaining("Two lines")]);
    expect(await large.getAttribute("aria-describedby")).toBe(
      await gallery.getByRole("tooltip").getAttribute("id"),
    );
    await gallery.getByRole("button", { name: "Follows the pointer" }).hover();
    await expect.poll(shown).toEqual(["Where the pointer is"]);
    await gallery.keyboard.press("Escape");
    await expect.poll(shown).toEqual([]);
  },
);

journey(
  "a tooltip that is a panel follows its text, and keeps quiet after a right click",
  async ({ gallery, expect }) => {
    const counter = gallery.getByRole("button", { name: "Silent after two clicks" });
    const simple = gallery.getByRole("button", { name: "SimpleTooltip" });
    const shown = () => gallery.getByRole("tooltip").allInnerTexts();
    await simple.hover();
    await expect.poll(shown).toEqual(["Lies above native views"]);
    await simple.click({ button: "right" });
    await gallery.waitForTimeout(300);
    expect(await shown()).toEqual([]);

    await counter.hover();
    await expect.poll(shown).toEqual([expect.stringContaining("Clicks: 0")]);
    await counter.click();
    await expect.poll(shown).toEqual([expect.stringContaining("Clicks: 1")]);
    await counter.click();
    await expect.poll(shown).toEqual([]);
  },
);

journey("goes on after panels that can't be drawn", async ({ gallery }) => {
  const log = gallery.getByRole("log");
  await gallery.getByRole("button", { name: "Content throws" }).click();
  await log.getByText("panel:close dismiss").waitFor();
  await gallery.getByRole("button", { name: "Unknown content" }).click();
  expect((await log.innerText()).match(/panel:close dismiss/g)).toHaveLength(2);
  await gallery.getByText("Something went wrong").waitFor();

  await gallery.getByRole("button", { name: "Small", exact: true }).hover();
  await gallery.getByRole("tooltip").waitFor();
  await gallery.getByRole("button", { name: "Menu", exact: true }).click();
  await gallery.getByRole("menu").waitFor();
  // Keys that are pressed in a menu are none of the page's.
  await gallery.keyboard.press("Alt+t");
  await gallery.getByText("Last chord: none").waitFor();
});
