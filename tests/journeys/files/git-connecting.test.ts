/*
 * Drives the "Connect repo" dialog in a browser page and reads the outcome from the rows of the
 * drive. A space first needs a computer that is online, then the form is opened in one of its
 * modes, and the helpers for pressing and typing look inside the dialog alone. The first journey
 * puts a local proxy before the service to hold a clone midway and see what shows meanwhile. The
 * second stays in one space while it goes from an account to a token, so what the first connection
 * left in the drive affects the name of the next.
 */
import { createServer, request } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import type { Page } from "playwright-core";
import { onTestFinished } from "vitest";
import { openDrive, row } from "../../helpers/page/drive-tab.ts";
import { sidebar } from "../../helpers/page/sidebar.ts";
import { openMainThread, send } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

const dialog = (page: Page) => page.getByRole("dialog", { name: "Connect repo" });
const press = (page: Page, name: string) =>
  dialog(page).getByRole("button", { name, exact: true }).click();
const type = (page: Page, label: string, value: string) =>
  dialog(page).getByLabel(label, { exact: true }).fill(value);

/** Opens the drive of a space that has a computer for repositories. */
async function openSpace(page: Page) {
  const { url } = await openMainThread(page);
  await send(page, "[mock:computer,online]");
  await page.getByText("Office is online").waitFor();
  await openDrive(page);
  return url;
}

async function openForm(page: Page, mode: string) {
  await sidebar(page).getByRole("button", { name: "More" }).click();
  await page.getByRole("menuitem", { name: "Connect git repo" }).click();
  await press(page, mode);
}

async function connectByToken(page: Page, token: string) {
  // The token doubles as its own name. Filling a field also focuses it, so the Enter that follows
  // lands in the token field.
  await type(page, "Name", token);
  await type(page, "Token", token);
  // In its field this saves the token.
  await page.keyboard.press("Enter");
  await press(page, "Connect");
}

/** Stands before the service, and holds every clone until that is let go. */
async function slowHost(url: string) {
  // The function given to a promise runs at once, so letGo is already the real resolver when the
  // object below is returned.
  let letGo = () => {};
  const isReleased = new Promise<void>((resolve) => {
    letGo = resolve;
  });
  const server = createServer(async (asked, answer) => {
    const body = await text(asked);
    // Git names its command in the request body, which is why the body is read whole first.
    // Looking up a repository passes straight through, and the fetch of its contents waits. Once
    // released, the promise stays resolved and later fetches pass without waiting.
    if (body.includes("command=fetch")) await isReleased;
    const { headers, method } = asked;
    const passedOn = request(new URL(asked.url ?? "", url), { headers, method }, (given) => {
      answer.writeHead(given.statusCode ?? 500, given.headers);
      given.pipe(answer);
    });
    passedOn.end(body);
  });
  // Port 0 has the system pick a free one, which can be read only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  return { url: `http://127.0.0.1:${port}`, letGo };
}

journey("a public repository stands in the drive as soon as it is cloned", async ({ page }) => {
  const host = await slowHost(await openSpace(page));
  // Only who opens the form loads it.
  const itsCode = page.waitForRequest(/\/connect-repo-[\w-]{8}\.js$/);
  await openForm(page, "Public");
  // The wait began before the form was opened, so a request sent at once isn't missed.
  await itsCode;
  await type(page, "Repo URL", `${host.url}/git/acme/nothing.git`);
  await page.keyboard.press("Enter");
  await dialog(page).getByRole("alert").filter({ hasText: "not found" }).waitFor();
  await type(page, "Repo URL", `${host.url}/git/acme/website.git`);
  await press(page, "Connect");
  await row(page, "website").getByText("Cloning").waitFor();
  // The dialog has to go while the clone is still held, which shows that it doesn't wait for the
  // clone to end.
  await dialog(page).waitFor({ state: "detached" });
  host.letGo();
  await row(page, "website").getByRole("button", { name: "Git branch main" }).waitFor();
  await row(page, "website").click();
  await row(page, "index.html").waitFor();
});

journey(
  "a private one opens to an account, and to a token that holds",
  async ({ context, page }) => {
    const url = await openSpace(page);
    await openForm(page, "GitHub");
    // Begun before the press, or a page that opens quickly could be missed.
    const opening = context.waitForEvent("page");
    await press(page, "Install GitHub App");
    const installation = await opening;
    await installation.getByLabel("Account").fill("acme");
    await installation.getByRole("button", { name: "Install" }).click();
    await press(page, "acme/notes private");
    await press(page, "Connect");
    await row(page, "notes").getByRole("button", { name: "Git branch main" }).waitFor();

    await openForm(page, "GitHub");
    // The listener has to be there before the press, because Playwright dismisses a browser dialog
    // that nobody listens for.
    page.once("dialog", (question) => question.accept());
    await press(page, "Disconnect account");
    await dialog(page).getByText("Connect your GitHub account").waitFor();
    await press(page, "Token");
    await type(page, "Repo URL", `${url}/git/acme/notes.git`);
    await connectByToken(page, "expired");
    await dialog(page).getByRole("alert").waitFor();
    await press(page, "New");
    await connectByToken(page, "ghp_1");
    // The row from the account is still in the drive after disconnecting, so the same repository
    // comes in as "notes 2".
    await row(page, "notes 2").getByRole("button", { name: "Git branch main" }).waitFor();
  },
);
