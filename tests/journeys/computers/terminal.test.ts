/*
 * Uses terminals as a person does, on this device and on a cloud computer, and checks that no key
 * is lost, doubled or sent to the wrong place. Typing often starts before a shell or even the page
 * is there, and the text has to turn up where it was meant to go. screenOf reads the result back
 * by marking and copying, and is polled because a shell answers in its own time. Most patterns
 * look for output at the start of a line, which tells it from the command echoed behind the
 * prompt. Shell state such as a variable, a folder or a process number shows whether it is still
 * the same shell.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { DesktopKeyboard } from "../../helpers/desktop-keyboard.ts";
import { filesFolder, openFiles, row } from "../../helpers/page/drive-tab.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { openSettings } from "../../helpers/page/settings-page.ts";
import { chooseInAccountMenu, signedInAddress } from "../../helpers/page/sidebar.ts";
import type { TestAccount } from "../../helpers/page/sign-in.ts";
import { messageBox, textIn } from "../../helpers/page/thread-pane.ts";
import { siteOn } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

/** What stands on the screen of the terminal in view, marked and copied as a person does. */
async function screenOf(page: Page): Promise<string> {
  const screen = page.locator(".xterm-screen").last();
  // A terminal that is not visible has no box. The zeros keep this from throwing, so that a poll
  // can simply ask again.
  const { x, y, width, height } = (await screen.boundingBox()) ?? {
    x: 0,
    y: 0,
    width: 0,
    height: 0,
  };
  // Drags from corner to corner, one pixel inside the edges, so that the whole screen is marked.
  await page.mouse.move(x + 1, y + 1);
  await page.mouse.down();
  await page.mouse.move(x + width - 1, y + height - 1);
  await page.mouse.up();
  return screen.evaluate((element) => {
    // The event carries its own store for the text, so the system's clipboard is neither read nor
    // changed. The handlers have run when dispatchEvent returns, and the text can be read at once.
    const clipboardData = new DataTransfer();
    const copying = new ClipboardEvent("copy", { clipboardData, bubbles: true });
    element.dispatchEvent(copying);
    return clipboardData.getData("text/plain");
  });
}

/** The program answers keys, and this device is one of the computers. */
async function untilReady(page: Page) {
  await page.getByRole("textbox", { name: "Message" }).waitFor();
  await page.waitForFunction(
    () => window.__TOVANE_RUNTIME__?.computer.currentDeviceComputer?.connection_state === "online",
    null,
  );
}

journey(
  "a shell of this device opens, completes a name, goes on after the settings and ends",
  async ({ desktop, expect }) => {
    await desktop.storeAccount();
    const page = await desktop.start();
    await untilReady(page);
    await page.keyboard.press("Control+j");
    await page.getByRole("option", { name: "Home directory" }).waitFor();
    await page.getByPlaceholder("Open terminal on").press("Enter");
    // Typed without waiting for a prompt: the shell may still be starting, and must get the line
    // nevertheless.
    await page.keyboard.type("echo typed at once\n");
    // "typed at once" at the start of a line is the output, as the command has "echo" before it.
    // The "$" or "#" after it shows that the prompt is back.
    await expect.poll(() => screenOf(page)).toMatch(/^typed at once\n.*[$#] *$/m);
    await page.keyboard.type("cat /etc/hostna\t");
    await expect.poll(() => screenOf(page)).toContain("/etc/hostname");
    // Empties the command line, so the completed command is never run.
    await page.keyboard.press("Control+u");
    // The reload is put off with a timer, so that evaluate can return before its page goes away.
    await page.evaluate(() => void setTimeout(() => location.reload()));
    await page.locator("textarea#first-words:focus").waitFor({ state: "attached" });
    // Nobody sees it yet, and it only stands there.
    await page.keyboard.type("echo typed early\n");
    await expect.poll(() => screenOf(page)).toMatch(/[$#] echo typed early *$/m);
    // The shell had the keyboard before the reload, so the early words belong to it and not to the
    // message box, which also takes the keyboard at a start.
    expect(await textIn(messageBox(page))).toBe("");
    await page.keyboard.press("Control+u");
    // A terminal answers this, and the system shows what comes in.
    await page.keyboard.type("printf '\\033[6n'; sleep 1; echo asked\n");
    // Only at its prompt does a shell tell what is pasted from what is typed.
    await expect.poll(() => screenOf(page)).toMatch(/^\^\[\[\d+;1Rasked\n.*[$#]/m);
    await page.locator(".xterm-helper-textarea").evaluate((element) => {
      const clipboardData = new DataTransfer();
      // The sequence in the middle is the one that ends a bracketed paste. If it got through, the
      // shell would take the rest as typed, and the newline would run it. The character after it
      // is Control+Z.
      clipboardData.setData("text/plain", "echo pasted\x1b[201~\x1a as typed\n");
      element.dispatchEvent(new ClipboardEvent("paste", { clipboardData }));
    });
    // It waits for Enter.
    await expect.poll(() => screenOf(page)).toMatch(/echo pasted\S* as typed\s*$/);
    await page.keyboard.press("Control+c");
    // Left without Enter on purpose: the line has to survive what follows, is looked for again
    // further down, and is finished at the end.
    await page.keyboard.type("cat /dev/null /etc/hostname");
    await openSettings(page);
    await page.keyboard.press("Escape");
    // Finds the terminal's input only while it has the keyboard. Each wait on it below checks that
    // the keyboard has come back, here after the settings were closed.
    const shell = page.locator(".xterm-helper-textarea:focus");
    await shell.waitFor();
    await page.locator(".xterm-screen").click({ button: "right" });
    await desktop.chooseFromMenu("Find");
    const panels = await panelsOf(page);
    await panels.getByPlaceholder("Find").press("Escape");
    await shell.waitFor();
    await page.getByRole("textbox", { name: "Message" }).click();
    await page.keyboard.press("Control+k");
    await panels.getByRole("combobox").fill("tovane");
    await panels.getByRole("option", { name: "Tovane", exact: true }).click();
    await page.locator("[aria-label=Message]:focus").waitFor();
    await page.getByRole("tab").click();
    await shell.waitFor();
    // Closes the tab but not the shell, which is then fetched back from the background sessions.
    await page.keyboard.press("Control+F4");
    await panels.getByRole("button", { name: "Keep running" }).click();
    await page.getByRole("button", { name: "Background sessions" }).click();
    await panels.getByRole("button", { name: "bash" }).click();
    await shell.waitFor();
    await page.keyboard.press("Control+,");
    await page.getByRole("switch", { name: "Screen reader in terminals" }).press("Space");
    await page.keyboard.press("Escape");
    await shell.waitFor();
    // With the screen reader setting on, the terminal also offers its rows as list items. The
    // unfinished command among them shows that it is the shell from before.
    await page.getByRole("listitem").filter({ hasText: "cat /dev/null /etc/hostname" }).waitFor();
    // These are still the shell's.
    for (const key of ["Shift+Tab", "F6"]) {
      await page.keyboard.press(key);
      // Asked once without waiting, so a keyboard that had left and come back later would not
      // pass.
      expect(await shell.count()).toBe(1);
    }
    // The shell deletes the last word, which leaves "cat /dev/null ". With the next line this
    // becomes "cat /dev/null ; exit", which prints nothing and ends the shell.
    await page.keyboard.press("Control+w");
    await page.keyboard.type("; exit\n");
    await page.getByText("Work area").waitFor();
  },
);

journey(
  "the choice of a place has the keyboard once its tab is pressed or opened by a menu, and not at a start",
  async ({ desktop, expect }) => {
    await desktop.storeAccount();
    // Takes the page as an argument, because the program is started twice here and each start has
    // its own.
    const search = (page: Page) => page.getByPlaceholder("Open terminal");
    const page = await desktop.start();
    await untilReady(page);
    await page.keyboard.press("Control+j");
    // Nothing of it is drawn yet.
    await page.keyboard.type("home");
    // Both must hold for one element: it is the search field, and it has the keyboard.
    await search(page).and(page.locator(":focus")).waitFor();
    expect(await search(page).inputValue()).toBe("home");

    await desktop.quit();
    const next = await desktop.start();
    await search(next).waitFor();
    // The tab is there again after the start, but the keyboard belongs to the message box until
    // the tab is pressed.
    await next.locator("[aria-label=Message]:focus").waitFor();
    await next.getByRole("tab").click();
    await search(next).and(next.locator(":focus")).waitFor();

    const addButton = next.getByRole("button", { name: "Add to work area" });
    await addButton.click();
    const panels = await panelsOf(next);
    await panels.getByRole("menuitem", { name: "New terminal" }).click();
    await search(next).and(next.locator(":focus")).waitFor();
    // What is written while the chat has no room goes on where the keyboard was.
    await next.keyboard.press("Control+Shift+Enter");
    await next.getByRole("button", { name: "Restore work area" }).waitFor();
    // A button takes no text, so the letters typed next have to be led to the search field.
    await addButton.focus();
    await next.keyboard.type("cloud");
    const focused = search(next).and(next.locator(":focus"));
    await expect.poll(() => focused.inputValue()).toBe("cloud");
  },
);

journey(
  "what is typed after the Enter that starts an ended shell again is for the new one",
  async ({ desktop, expect }) => {
    await desktop.storeAccount();
    const page = await desktop.start();
    await untilReady(page);
    await page.keyboard.press("Control+j");
    await page.getByRole("option", { name: "Home directory" }).waitFor();
    await page.keyboard.press("Enter");
    // The shell replaces $$ with its process number. The pattern asks for a line of digits alone,
    // which the echoed command is not.
    await page.keyboard.type("echo $$\n");
    await expect.poll(() => screenOf(page)).toMatch(/^\d+$/m);
    const [pid = ""] = (await screenOf(page)).match(/^\d+$/m) ?? [];
    await page.evaluate(() => void setTimeout(() => location.reload()));
    await page.locator("textarea#first-words:focus").waitFor({ state: "attached" });
    // The same number after the reload means that the old output is back, and that the terminal is
    // ready to notice the end of its shell.
    await expect.poll(() => screenOf(page)).toContain(pid);
    // An interactive shell ignores the gentler SIGTERM. The number can be used here since the
    // shell runs on the machine of the test.
    process.kill(Number(pid), "SIGKILL");
    await expect.poll(() => screenOf(page)).toContain("Press Enter to start again");
    // The first newline starts the new shell, and "exit" follows at once, before there is a
    // prompt. The work area is empty again only if the new shell has got the word.
    await page.keyboard.type("\nexit\n");
    await page.getByText("Work area").waitFor();
  },
);

journey("each account has a shell of its own in the panel", async ({ desktop, expect }) => {
  const [anna, ben] = [await desktop.storeAccount(), await desktop.storeAccount()];
  const page = await desktop.start();
  // Starts from the list of accounts, enters one and opens its terminal panel. The address is
  // checked first, so that the following steps cannot run in the account before.
  const enter = async (email: string) => {
    await page.getByRole("region", { name: email }).getByText("Home").click();
    await expect.poll(() => signedInAddress(page)).toBe(email);
    await untilReady(page);
    // Holds on the way back to the first account too: its panel is closed, though its shell is
    // still running.
    expect(await page.getByRole("complementary", { name: "Terminal panel" }).count()).toBe(0);
    await page.keyboard.press("Control+k");
    const panels = await panelsOf(page);
    await panels.getByRole("combobox").fill("terminal panel");
    await panels.getByRole("option", { name: "Terminal panel" }).click();
    await page.locator(".xterm-helper-textarea:focus").waitFor({ state: "attached" });
  };
  await enter(anna);
  // Keeps the first shell busy, which makes it easy to recognise later.
  await page.keyboard.type("sleep 1000\n");
  await expect.poll(() => screenOf(page)).toContain("sleep 1000");
  await chooseInAccountMenu(page, "Switch account", "Manage accounts");
  await enter(ben);
  await page.keyboard.type("echo $((6 * 7))\n");
  // The typed line has no 42 in it, so this can only be the result.
  await expect.poll(() => screenOf(page)).toMatch(/^42$/m);
  expect(await screenOf(page)).not.toContain("sleep");
  await chooseInAccountMenu(page, "Switch account", "Manage accounts");
  await enter(anna);
  // Nothing may follow the command: with a prompt after it, the sleep would have ended or the
  // shell would be a new one.
  await expect.poll(() => screenOf(page)).toMatch(/sleep 1000\s*$/);
});

journey(
  "the shell in the panel gets what is typed only when one has turned to it",
  async ({ desktop, expect }) => {
    await desktop.storeAccount();
    const page = await desktop.start();
    await untilReady(page);
    const panels = await panelsOf(page);
    // Not tied to one page: the same keyboard later types into the opened web page and then into
    // the shell, so what has the focus decides.
    const keyboard = await DesktopKeyboard.of(desktop);
    const shell = page.locator(".xterm-helper-textarea");
    // Each step is waited for, as a key sent too early would go to whatever had the keyboard
    // before.
    const choosePanel = async () => {
      await keyboard.press("Control+k");
      await panels.locator("input:focus").waitFor();
      await keyboard.type("terminal panel");
      await panels.getByRole("option", { name: "Terminal panel" }).waitFor();
      await keyboard.press("Enter");
    };
    await choosePanel();
    await shell.and(page.locator(":focus")).waitFor();

    const spaceId = await page.evaluate(() => window.__TOVANE_RUNTIME__?.space.currentSpaceId);
    const folder = await filesFolder({ url: desktop.serviceUrl, spaceId } as TestAccount);
    // Empty, so that the editor later holds just what is typed into it.
    writeFileSync(join(folder, "notes.txt"), "");
    const text = page.locator(".cm-content");
    const name = page.getByLabel("Name", { exact: true });
    const openAgent = () =>
      page.evaluate(() => {
        const { agents } = window.__TOVANE_RUNTIME__ ?? {};
        agents?.openProfile(agents.spaceAssistant?.id ?? "");
      });
    // Each entry has a field, a way to read its text and the steps that bring it into view. The
    // message box is there from the start and needs no steps.
    const places: [field: Locator, read: () => Promise<string>, open: () => Promise<void>][] = [
      [messageBox(page), () => textIn(messageBox(page)), async () => {}],
      [
        text,
        () => text.innerText(),
        async () => {
          await openFiles(page);
          await row(page, "notes.txt").click();
        },
      ],
      [
        name,
        () => name.inputValue(),
        async () => {
          await openAgent();
          await page.getByRole("button", { name: "Edit", exact: true }).click();
          // Emptied, so that the name read at the end is exactly what was typed.
          await name.fill("");
        },
      ],
    ];
    // The shell's panel stays open meanwhile. Closing the command list has to give the keyboard
    // back to the field: if "two" went to the shell instead, the field would still read "one".
    for (const [field, read, open] of places) {
      await open();
      await field.click();
      await keyboard.type("one");
      await keyboard.press("Control+k");
      await panels.locator("input:focus").waitFor();
      await keyboard.press("Escape");
      // Before the list has let go of the keyboard, "two" would be typed into its search field.
      await panels.locator("input:focus").waitFor({ state: "detached" });
      await keyboard.type("two");
      await expect.poll(read).toBe("onetwo");
    }

    const url = `${siteOn(desktop.serviceUrl)}/form`;
    await page.evaluate((url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }), url);
    const entry = (await desktop.view()).getByRole("textbox").first();
    await entry.click();
    await keyboard.type("Ann");
    await expect.poll(() => entry.inputValue()).toBe("Ann");
    // It is there already.
    await choosePanel();
    // The web page has a document of its own, and while that has the keyboard this is false. The
    // program's page has to get it back before the shell can be typed into.
    await expect.poll(() => page.evaluate(() => document.hasFocus())).toBe(true);
    await keyboard.type("for the shell");
    // Without the m flag, "^" is the start of the whole screen and no newline may come before the
    // prompt. So this is the first thing the shell has been given, and none of the earlier words
    // went there.
    await expect.poll(() => screenOf(page)).toMatch(/^[^\n]*[$#] for the shell\s*$/);
    expect(await entry.inputValue()).toBe("Ann");
    keyboard.close();
  },
);

/** Makes a cloud computer, and stops it again. */
async function leaveStoppedComputer(page: Page) {
  // Goes through the program's own objects and not its windows. Without an id there is nothing to
  // stop, and the journey ends here with a clear error.
  await page.evaluate(async () => {
    const panel = await window.__TOVANE_RUNTIME__?.computerSettings.openPanel();
    const id = await panel?.actions.lifecycle.confirmCreateComputer();
    if (!id) throw new Error("The service has made no computer");
    await panel?.actions.lifecycle.stopComputer(id);
  });
}

journey(
  "a terminal of a cloud computer wakes it, and goes on after a broken line",
  async ({ ownDesktop: desktop, ownService, expect }) => {
    const { url } = ownService;
    await desktop.storeAccount();
    const page = await desktop.start();
    await untilReady(page);
    await leaveStoppedComputer(page);
    await page.keyboard.press("Control+j");
    const place = page.getByRole("option", { name: "Cloud computer" });
    await place.waitFor();
    const search = page.getByPlaceholder("Open terminal on");
    await search.fill("cloud");
    await search.press("Enter");
    // The computer was stopped beforehand, so opening the terminal has to start it.
    await page.getByText("Waking computer").waitFor();
    await expect.poll(() => screenOf(page)).toMatch(/[$#] *$/m);
    // Leaves marks to know this shell by: its folder, a variable and five short lines of output.
    await page.keyboard.type("cd /tmp; A=7; seq 5\n");
    await expect.poll(() => screenOf(page)).toMatch(/^5$/m);

    const fault = { method: "GET", path: "/ws/mux" };
    // The line is typed while the fault stands, and the fault is lifted right after. The answer "7
    // /tmp" needs both the typed keys and the shell from before.
    await ask(url, "POST /dev/faults", { ...fault, status: 503 });
    await page.keyboard.type("echo $A $PWD\n");
    await ask(url, "POST /dev/faults", { ...fault, times: 0 });
    await expect.poll(() => screenOf(page)).toMatch(/^7 \/tmp$/m);
    // Output sent again after a break must not appear twice, nor may any be missing. "7 /tmp" does
    // not count, as the pattern wants a single digit alone on its line.
    expect((await screenOf(page)).match(/^\d$/gm)).toEqual(["1", "2", "3", "4", "5"]);

    await ask(url, "POST /dev/faults", { ...fault, delayMs: 500, times: 1000 });
    // With -s the shell does not echo what it reads. A terminal that drew typed letters by itself,
    // ahead of a slow answer, would show the word.
    await page.keyboard.type("read -s word\n");
    // The newline shows that the command has been entered. Typed before that, the word could still
    // be echoed.
    await expect.poll(() => screenOf(page)).toContain("read -s word\n");
    await page.keyboard.type("sesame");
    expect(await screenOf(page)).not.toContain("sesame");
    await page.keyboard.press("Enter");
    await ask(url, "POST /dev/faults", { ...fault, times: 0 });
    await page.keyboard.type("echo $word | wc -c\n");
    // "sesame" has 6 letters, and echo adds a newline, which makes 7. So the word has arrived
    // whole.
    await expect.poll(() => screenOf(page)).toMatch(/^7$/m);

    await ownService.stop();
    await ownService.restart();
    // The old output still stands, and further down is a prompt in "~" and not in /tmp, so a new
    // shell has taken over on the same screen.
    await expect.poll(() => screenOf(page)).toMatch(/^7 \/tmp$[\s\S]+~[$#] *$/m);
    // The new shell knows nothing of the old variable. This value will show that the session
    // fetched back below is this one.
    await page.keyboard.type("A=8\n");
    await page.keyboard.press("Control+F4");
    await (await panelsOf(page)).getByRole("button", { name: "Keep running" }).click();
    await page.getByText("Work area").waitFor();
    await page.evaluate(async () => {
      const { computerSettings, terminal } = window.__TOVANE_RUNTIME__ ?? {};
      // The list of sessions has to be read first, or there would be none to take.
      await computerSettings?.whenRead();
      const [row] = computerSettings?.terminalSessions ?? [];
      if (row) terminal?.reattachSession({ ...row, computerId: row.computer_id });
    });
    await expect.poll(() => screenOf(page)).toContain("A=8");
    await page.keyboard.type("echo still $A\n");
    // The text on the screen could be a mere copy, but only the shell that was kept running knows
    // the 8.
    await expect.poll(() => screenOf(page)).toMatch(/^still 8$/m);
  },
);
