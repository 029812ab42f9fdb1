/*
 * Drives the dialog of a repository's branch through commits, fetches, pulls and switches, and
 * checks the outcome with git itself or by reading the files. Each journey opens a repository in
 * the drive and changes its folder from outside, as an editor would, and the chip on its row tells
 * when the page has noticed. Where others take part, a second clone beside it commits and pushes.
 * Journeys that depend on a fetch, a push or a stopped service run on a service of their own.
 */
import { readFileSync, renameSync, writeFileSync } from "node:fs";
import type { Page } from "playwright-core";
import { openDrive, row } from "../../helpers/page/drive-tab.ts";
import { chip, cloneAside, git, openRepository } from "../../helpers/page/repositories.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import { button } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

const dialog = (page: Page) => page.getByRole("dialog", { name: "Current branch" });
const messageField = (page: Page) => dialog(page).getByRole("textbox", { name: /^Commit message/ });
/**
 * The button's name goes on with the time of the last check, so only its beginning is matched:
 * "Pull", perhaps a space, then "Last checked".
 */
const syncButton = (page: Page, says: string) =>
  dialog(page).getByRole("button", { name: new RegExp(`^${says} ?Last checked`) });

async function fetchIn(page: Page) {
  await dialog(page).getByRole("button", { name: "More" }).click();
  // Opening the menu can leave two buttons of this name, and the last one is taken.
  await dialog(page).getByRole("button", { name: "Fetch" }).last().click();
}

async function chooseInMenu(page: Page, name: string, entry: string) {
  await row(page, name).click({ button: "right" });
  await page.getByRole("menuitem", { name: entry }).click();
}

journey(
  "changes are committed by the keyboard, and every browser follows",
  async ({ page, otherPage, expect }) => {
    const { email, folder } = await openRepository(page, "acme/website");
    await signIn(otherPage, { email });
    await openDrive(otherPage);
    // Two of these files are in the repository already and the third is new, which gives "2
    // modified files, 1 added". Its name has a space and an accent, to see that such names come
    // through.
    for (const name of ["README.md", "index.html", "my notes é.txt"]) {
      writeFileSync(`${folder}/${name}`, "changed\n");
    }
    // The 200 empty lines push the last line far out of view, so the dialog has to be scrolled to
    // show it.
    writeFileSync(`${folder}/README.md`, `${"\n".repeat(200)}The last line`);
    const summary = "Commit 2 modified files, 1 added";
    await chip(otherPage, "website", summary).waitFor();
    await chip(page, "website", summary).click();
    await dialog(page).getByText("3 of 3 files").waitFor();
    await dialog(page).locator(".cm-scroller").hover();
    await page.mouse.wheel(0, 9999);
    const lastLine = dialog(page).getByText("The last line");
    await lastLine.waitFor();
    await dialog(page).getByRole("document", { name: "README.md" }).press("Home");
    // A line that is scrolled away leaves the page, so its absence shows that Home has moved the
    // view.
    await lastLine.waitFor({ state: "detached" });
    await page.keyboard.press("ArrowDown");
    await dialog(page).getByRole("status").getByText("index.html, ticked, Modified").waitFor();
    // Space takes the tick from index.html, which leaves two of the three files for the commit.
    await page.keyboard.press("Space");
    await dialog(page).getByRole("status").getByText("index.html, not ticked").waitFor();
    await messageField(page).fill("Change the texts");
    await page.keyboard.press("Control+Enter");
    // What was left out stays so.
    await dialog(page).getByText("0 of 1 file").waitFor();
    // The log gives the subject and the author's address, an empty line, and then the files.
    // index.html is not among them.
    const log = git(folder, "log", "-1", "--format=%s %ae", "--name-only");
    expect(log.split("\n")).toEqual([
      `Change the texts ${email}`,
      "",
      "README.md",
      "my notes é.txt",
    ]);
    await chip(otherPage, "website", "Commit 1 modified file").waitFor();

    // Somebody corrects it in their editor, and comes back.
    await dialog(page).getByText("changed", { exact: true }).waitFor();
    writeFileSync(`${folder}/index.html`, "corrected\n");
    // Writing to the file gives the window no focus, so the event is sent by hand to stand for the
    // user's return.
    await page.evaluate(() => window.dispatchEvent(new Event("focus")));
    await dialog(page).getByText("corrected", { exact: true }).waitFor();
  },
);

journey(
  "a push has to wait until the changes of others are pulled",
  async ({ page, ownService }) => {
    const { folder } = await openRepository(page, "acme/website", ownService);
    const colleague = cloneAside(page, "acme/website");
    // Both clones commit a different file on the same base. Their histories part, but the later
    // pull has no conflict to solve.
    for (const [clone, name] of [
      [colleague, "contact.txt"],
      [folder, "news.txt"],
    ] as const) {
      writeFileSync(`${clone}/${name}`, "");
      git(clone, "add", ".");
      git(clone, "commit", "-qm", "Add a file");
    }
    // Only the colleague's commit reaches the remote, so the push from the drive's folder has to
    // be turned down.
    git(colleague, "push", "-q");
    await chip(page, "website", "Git branch main").click();
    await fetchIn(page);
    await syncButton(page, "Pull").waitFor();
    await page.keyboard.press("Escape");
    // The question is answered by a listener that has to be there before the menu entry raises it.
    page.once("dialog", (question) => question.accept());
    await chooseInMenu(page, "website", "Push");
    await page.getByText("The repository has been updated since you last pulled.").waitFor();
    await page.getByRole("dialog").getByRole("button", { name: "Pull" }).click();
    await row(page, "contact.txt").waitFor();
  },
);

journey(
  "the conflicts of a pull are solved in their files",
  async ({ page, ownService, expect }) => {
    const { folder } = await openRepository(page, "acme/website", ownService);
    const colleague = cloneAside(page, "acme/website");
    for (const clone of [colleague, folder]) {
      // Each clone writes its own path as the text, so the two commits clash, and the text alone
      // tells later whose version was taken.
      writeFileSync(`${clone}/style.css`, clone);
      git(clone, "commit", "-qam", "Change the style");
    }
    git(colleague, "push", "-q");
    const pull = async () => {
      await syncButton(page, "Pull").click();
      await dialog(page).getByRole("img", { name: "Conflicted" }).waitFor();
    };

    await chip(page, "website", "Git branch main").click();
    await fetchIn(page);
    await pull();
    await page.keyboard.press("Control+Enter");
    await button(page, "Theirs").click();
    await button(page, "Use this version").click();
    await dialog(page).getByRole("img", { name: "Resolved" }).waitFor();
    // "Theirs" is the colleague's version, so the file now holds the path of that clone.
    expect(readFileSync(`${folder}/style.css`, "utf8")).toBe(colleague);
    await button(page, "Abort merge").click();
    await page.getByRole("dialog", { name: "Abort merge?" }).waitFor();
    // The button in the question has the same name as the one that opened it, and comes after it.
    await button(page, "Abort merge").last().click();
    await dialog(page).getByText("No changes to commit").waitFor();
    // The last commit is still the one made before the pull, so the aborted merge has left none
    // behind.
    expect(git(folder, "log", "-1", "--format=%s")).toBe("Change the style");

    await pull();
    // This time the conflict is solved from outside, by a text without conflict marks, and the
    // dialog has to notice it.
    writeFileSync(`${folder}/style.css`, "both");
    await dialog(page).getByRole("img", { name: "Resolved" }).waitFor();
    await page.keyboard.press("Control+Enter");
    await dialog(page).getByText("No changes to commit").waitFor();
    // %P lists the parents of a commit. Two of them show that a merge was committed, and not an
    // ordinary change.
    expect(git(folder, "log", "-1", "--format=%P").split(" ")).toHaveLength(2);
  },
);

journey("a branch is found by its name, and no change is overwritten", async ({ page, expect }) => {
  const { folder } = await openRepository(page, "acme/website");
  const switchTo = async (text: string) => {
    await chooseInMenu(page, "website", "Switch branch");
    await page.getByPlaceholder("Switch branch on website...").fill(text);
    await page.getByRole("option", { name: text }).waitFor();
    await page.keyboard.press("Enter");
  };
  // Part of a name is enough: "feat" finds feature/x.
  await switchTo("feat");
  await chip(page, "website", "Git branch feature/x").waitFor();
  await row(page, "contact.html").waitFor();

  writeFileSync(`${folder}/contact.html`, "mine");
  await chip(page, "website", "Commit 1 modified file").waitFor();
  await switchTo("main");
  await button(page, "Switch anyway").click();
  await page.getByText("Commit or discard your changes before switching branches").waitFor();
  // Even after "Switch anyway" the switch is refused, so both the text and the branch have to be
  // as before.
  expect(readFileSync(`${folder}/contact.html`, "utf8")).toBe("mine");
  expect(git(folder, "branch", "--show-current")).toBe("feature/x");
  await page.keyboard.press("Escape");

  // This throws the change away, and the chip goes back from the commit to the branch.
  git(folder, "checkout", "-q", ".");
  await chip(page, "website", "Git branch feature/x").waitFor();
  // With the folder moved away, git has nothing to read. The dialog must tell of the failure and
  // not pass it off as a repository without changes.
  renameSync(folder, `${folder} aside`);
  await chip(page, "website", "Git branch feature/x").click();
  await dialog(page).getByRole("alert").waitFor();
  // The count does not wait, so it comes after the alert, when the dialog has settled.
  expect(await page.getByText("No changes to commit").count()).toBe(0);
});

journey("a failure is told, and keeps the message", async ({ page, ownService, expect }) => {
  const { folder } = await openRepository(page, "acme/website", ownService);
  writeFileSync(`${folder}/style.css`, "");
  await chip(page, "website", "Commit 1 modified file").click();
  await messageField(page).fill("Take the style away");
  // With the service down the commit cannot go through, while the message typed before is still in
  // the field.
  await ownService.stop();
  await page.keyboard.press("Control+Enter");
  await dialog(page).getByRole("alert").waitFor();
  await page.keyboard.press("Escape");
  await page.keyboard.press("Escape");
  await dialog(page).waitFor({ state: "detached" });
  await chip(page, "website", "Commit 1 modified file").click();
  await messageField(page).waitFor();
  // Nothing is clicked first: the reopened field has to have the focus, with the caret behind the
  // text it has kept.
  await page.keyboard.type(" again");
  expect(await messageField(page).inputValue()).toBe("Take the style away again");
});
