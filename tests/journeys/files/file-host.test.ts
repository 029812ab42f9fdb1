/*
 * Puts an HTML document into a space's folder, shows it in a frame from the file host's origin,
 * and checks that its script is refused whatever it tries. The document runs its attempts by
 * itself, turns both thrown errors and rejected promises into "refused", and posts one report to
 * the page around it. It also opens the program in a frame of its own and reports only after that
 * frame has loaded, so the test can then look at how it ended.
 */
import { writeFileSync } from "node:fs";
import { ask } from "#platform/service/test-requests.ts";
import { apiTokenOf, signIn } from "../../helpers/page/sign-in.ts";
import { journey } from "../journey.ts";

/** Tries what a document could do to whoever looks at it, and tells how each attempt ended. */
const prying = `<!doctype html><body><script>
  const client = new URLSearchParams(location.search).get("client");
  const attempts = {
    "read the page around it": () => parent.document.title,
    "read its storage": () => parent.localStorage.length,
    "take its origin": () => { document.domain = "localhost"; return parent.document.title },
    "read sign-in codes": async () => (await fetch(client + "/dev/inbox")).text(),
    "call the API": async () => (await fetch(client + "/chat/models")).text(),
    "leave the page for another": () => { top.location = "about:blank" },
    "answer for other documents": () => navigator.serviceWorker.register("prying.js"),
  };
  const ends = Object.entries(attempts).map(async ([name, attempt]) => {
    return [name, await new Promise((go) => go(attempt())).then(() => "done", () => "refused")];
  });
  const inside = document.body.appendChild(document.createElement("iframe"));
  inside.src = client + "/";
  inside.onload = async () => parent.postMessage(Object.fromEntries(await Promise.all(ends)), "*");
</script>`;

journey("a previewed document reaches nothing of the program", async ({ page, expect }) => {
  const account = await signIn(page);
  const { url, spaceId } = account;
  const { body: drive } = await ask(url, "GET /dev/drive");
  const files = drive.find((one: { spaceId: string }) => one.spaceId === spaceId);
  writeFileSync(`${files.folder}/prying.html`, prying);
  // The script has to exist, or registering it would fail for want of a file and prove nothing.
  writeFileSync(`${files.folder}/prying.js`, "");
  const minting = `GET /spaces/${spaceId}/file-host/token?containerId=${files.containerId}`;
  // The answer names the origin that serves this container, and the document is opened from there.
  const { origin } = (await ask(url, minting, null, await apiTokenOf(account))).body;

  const ends = await page.evaluate((src) => {
    const frame = document.createElement("iframe");
    // Scripts may run and the document keeps the origin of the file host. Leaving the page for
    // another is not among the permissions, so that attempt has to fail.
    frame.setAttribute("sandbox", "allow-scripts allow-same-origin allow-forms");
    frame.src = src;
    document.body.append(frame);
    return new Promise((resolve) => {
      addEventListener("message", ({ origin, data }) => {
        // The file host also tells of the document's height, and of what it has refused.
        if (origin === new URL(src).origin && "call the API" in data) resolve(data);
      });
    });
  }, `${origin}/prying.html?client=${url}`);
  // The set melts equal results into one, so a single "done" would make it differ. The count below
  // makes sure that all seven attempts have reported.
  expect(new Set(Object.values(ends as object))).toEqual(new Set(["refused"]));
  expect(Object.keys(ends as object)).toHaveLength(7);
  // The program itself does not open inside it either.
  const inside = page.frames().filter((frame) => frame.parentFrame()?.url().startsWith(origin));
  // This is the address Chromium gives to the error page it shows when a frame may not be loaded.
  expect(inside.map((frame) => frame.url())).toEqual(["chrome-error://chromewebdata/"]);
});
