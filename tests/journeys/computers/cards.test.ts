/*
 * Takes computers through their life on the settings cards: a cloud computer, another machine that
 * joins by a pasted command, and the desktop program that runs on a cloud computer. The journeys
 * act through cardOf, which finds a card by its exact name, and look inside the computer with run,
 * which executes a shell command through the page's runtime. A renamed computer therefore needs a
 * new cardOf, as the old one no longer finds anything.
 */
import { execFile } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { attempt } from "#shared/attempt.ts";
import { openSettings } from "../../helpers/page/settings-page.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import { machineEnvironment } from "../../helpers/programs.ts";
import { copyingJourney, journey } from "../journey.ts";

function cardOf(page: Page, name: string) {
  const card = page.getByRole("group", { name, exact: true });
  return {
    card,
    /** Its line changes by itself, in every browser. */
    says: (state: string) => card.getByRole("status").getByText(state).waitFor(),
    async choose(entry: string) {
      await card.getByRole("button", { name: "More" }).click();
      await page.getByRole("menuitem", { name: entry }).click();
    },
  };
}

/** Runs a command on the only computer of the space. */
function run(page: Page, command: string) {
  // The callback runs in the page and sees none of the variables here, so the command is passed
  // in. It takes the first entry and gives back standard output alone, or undefined when the page
  // has no runtime.
  return page.evaluate(async (cmd) => {
    const { computer, computerSettings } = window.__TOVANE_RUNTIME__ ?? {};
    const [entry] = computerSettings?.entries ?? [];
    return (await computer?.exec(entry?.id ?? "", cmd))?.stdout;
  }, command);
}

async function isInView(card: Locator): Promise<boolean> {
  // A card that isn't drawn has no box, and y = -1 then makes the answer false. In a window 720
  // high, a card 200 high is in view at y = 500 (700 fits) but not at y = 600 (800 doesn't).
  const { y = -1, height = 0 } = (await card.boundingBox()) ?? {};
  return y >= 0 && y + height <= (card.page().viewportSize()?.height ?? 0);
}

async function addComputer(page: Page, way: string) {
  await page.getByRole("button", { name: "Add computer" }).click();
  await page.getByRole("menuitem", { name: way }).click();
}

async function createCloudComputer(page: Page) {
  await addComputer(page, "Create cloud computer");
  await page.getByRole("button", { name: "Create", exact: true }).click();
}

/** The button works only once the name is typed. */
async function removeByName(page: Page, button: string, name: string) {
  const dialog = page.getByRole("dialog");
  const remove = dialog.getByRole("button", { name: button });
  // For "Workshop" the button is looked at after "Worksho", and the last "p" completes the name.
  // The keys go to whatever has the focus, so the dialog must have put it in its field.
  await page.keyboard.type(name.slice(0, -1));
  const wasDisabled = await remove.isDisabled();
  await page.keyboard.type(name.slice(-1));
  await remove.click();
  await cardOf(page, name).card.waitFor({ state: "detached" });
  return wasDisabled;
}

journey(
  "a cloud computer is made, stopped, woken with its files, renamed and deleted",
  async ({ page, otherPage, expect }) => {
    const { email } = await signIn(page);
    await signIn(otherPage, { email });
    await Promise.all([page, otherPage].map(openSettings));
    const name = "Cloud computer";
    const [here, there] = [cardOf(page, name), cardOf(otherPage, name)];

    await createCloudComputer(page);
    await here.says("Preparing computer…");
    await here.says("Online");
    await here.card.locator("svg").first().hover();
    await page
      .getByRole("tooltip")
      .getByText(/CPU \d+% · RAM \d+%/)
      .waitFor();
    // This file is the proof, further down, that stopping and waking keep the disk.
    await run(page, "echo kept > note");

    await here.card.getByRole("button", { name: "Stop" }).click();
    await page.getByRole("dialog").getByRole("button", { name: "Stop" }).click();
    await Promise.all([here, there].map(({ says }) => says("Stopped")));
    // The computer is stopped in one browser and woken in the other, and both cards have to follow
    // each time.
    await there.card.getByRole("button", { name: "Wake" }).click();
    await Promise.all([here, there].map(({ says }) => says("Online")));
    await expect.poll(() => run(page, "cat note")).toBe("kept\n");

    // Tried in this order: Escape drops "Workshop", Enter on mere spaces changes nothing, and "
    // Studio " is saved without its spaces. Had either of the first two been saved, the card would
    // no longer be found under its old name in the next round.
    const attempts = { Workshop: "Escape", "  ": "Enter", " Studio ": "Enter" };
    for (const [newName, key] of Object.entries(attempts)) {
      // Neither of the first two has changed it.
      await here.choose("Rename");
      const field = here.card.getByRole("textbox", { name: "Computer name" });
      await field.fill(newName);
      await field.press(key);
    }
    await cardOf(page, "Studio").choose("Rename");
    const field = page.getByRole("textbox", { name: "Computer name" });
    await field.fill("Workshop");
    // The window has lost the keyboard, and goes before the user comes back to it.
    await field.dispatchEvent("focusout");
    // The reload follows at once, so the new name must reach the other browser although this page
    // is already going away.
    await page.reload();
    await cardOf(otherPage, "Workshop").card.waitFor();
    await openSettings(page);
    await cardOf(page, "Workshop").choose("Delete");
    expect(await removeByName(page, "Delete", "Workshop")).toBe(true);
    await otherPage.getByText("This space doesn't have computers.").waitFor();
  },
);

copyingJourney(
  "a pasted command makes a machine the computer that was added by name, once",
  async ({ page, expect, onTestFinished }) => {
    const home = mkdtempSync(join(tmpdir(), "journey-machine-"));
    const env = machineEnvironment(home);
    const paste = (command: string) =>
      new Promise<string>((resolve) => {
        // The error is ignored and both outputs are joined, so a command that fails still resolves
        // and its message can be read.
        execFile("sh", ["-c", command], { env }, (_, stdout, stderr) => resolve(stdout + stderr));
      });
    await signIn(page);
    await openSettings(page);
    await addComputer(page, "Add other computer");
    await page.getByRole("button", { name: "Remote install" }).click();
    // Only the first request fails. The typed name has to survive that, since the next Enter sends
    // it again without typing.
    await page.route("**/add-remote", (route) => route.fulfill({ status: 500 }), { times: 1 });
    await page.keyboard.type("Build server\n");
    await page.getByRole("listitem").getByText("Failed to add computer").waitFor();
    await page.keyboard.press("Enter");
    const { card, choose, says } = cardOf(page, "Build server");
    await card.getByText(/Expires in 23h/).waitFor();
    // This has to come before the click on "Copy", which would itself scroll the card into view.
    await expect.poll(() => isInView(card)).toBe(true);
    const field = card.getByRole("group", { name: "macOS / Linux" });
    await field.getByRole("button", { name: "Copy" }).click();
    const copied = () => page.evaluate(() => navigator.clipboard.readText());
    // Copying may end after the click has returned, so the clipboard is read until it holds the
    // command.
    await expect.poll(copied).toMatch(/^curl /);
    const command = await copied();

    await paste(command);
    await says("Online");
    // The parent of the shell that runs this is the program that the install command has started
    // on this machine.
    const program = Number(await run(page, "echo $PPID"));
    // Signal 0 only asks whether the process exists. The call returns true if it does and throws
    // if it doesn't, so nothing but true counts as running.
    const isRunning = () => attempt(() => process.kill(program, 0)) === true;
    // A journey that fails before the removal would otherwise leave the program running on this
    // machine.
    onTestFinished(() => void (isRunning() && process.kill(program)));
    expect(await paste(command)).toContain("This install token has been used.");
    await choose("Remove from space");
    await removeByName(page, "Remove", "Build server");
    // Removing the computer from the space must also end its program, with no signal from here.
    await expect.poll(isRunning).toBe(false);
    rmSync(home, { recursive: true });
  },
);

journey(
  "the desktop program of a cloud computer is opened, and again after it has died too often",
  async ({ page, expect }) => {
    await signIn(page);
    await openSettings(page);
    await createCloudComputer(page);
    const row = page.getByRole("button", { name: "Tovane app" });
    const choose = async (entry: string) => {
      await row.click();
      await page.getByRole("menuitem", { name: entry }).click();
    };
    const says = (state: string) => row.getByText(state).waitFor();

    await choose("Open app");
    await says("Starting…");
    await row.and(page.locator(":focus")).waitFor();
    await says("Connected");
    // Every poll kills the program once more and reads the row, until the restarts are given up.
    // The pattern dist/[d]esktop matches "dist/desktop", but not its own text with the bracket.
    const kill = async () => {
      // The shell of this command has the same parent, so its text must not match.
      await run(page, "pkill -KILL -P $PPID -f 'dist/[d]esktop'");
      return row.innerText();
    };
    await expect.poll(kill).toContain("Crash-looping");
    await choose("Retry");
    await says("Connected");
  },
);
