/*
 * Checks the page's runtime in two areas: printing HTML that comes from elsewhere, and reading the
 * device's location. The printing journeys hand over hostile markup and observe it from outside,
 * through console messages, intercepted requests and the state of the frames. A print is over when
 * its frame is detached, so that event is awaited before results are compared.
 */
import { expect } from "vitest";
import { openSpace } from "../../helpers/page/sidebar.ts";
import { openSignedIn, signIn } from "../../helpers/page/sign-in.ts";
import { journey } from "../journey.ts";

/**
 * Tries to read the storage of the page around it. A frame kept apart logs "SecurityError"; one
 * with access would log "read" and a number.
 */
const prying = `<p>Hi</p><script>
  try { console.log("read", parent.localStorage.length) } catch (error) { console.log(error.name) }
  addEventListener("beforeprint", () => console.log("printing"));
</script>`;

journey("prints HTML whose scripts cannot reach the page", async ({ page }) => {
  await page.goto("/");
  await page.waitForFunction(() => window.__TOVANE_RUNTIME__?.initialized);
  const said: string[] = [];
  page.on("console", (message) => message.type() === "log" && said.push(message.text()));
  // Listening starts before the export, or a frame that goes quickly would be missed.
  const removed = page.waitForEvent("framedetached");
  await page.evaluate((html) => window.__TOVANE_RUNTIME__?.exportHtmlToPdf(html, "a"), prying);
  await removed;
  // The exact list also proves the order: the script has run before printing begins.
  expect(said).toEqual(["SecurityError", "printing"]);
});

journey(
  "prints a document that is closed without a word to other sites",
  async ({ context, page, expect }) => {
    const asked: string[] = [];
    for (const host of ["stranger", "files"]) {
      // Both hosts are answered here, and each address asked for is noted down.
      await context.route(`https://${host}.test/**`, (route) => {
        asked.push(route.request().url());
        return route.fulfill({ body: "" });
      });
    }
    await page.goto("/");
    await page.waitForFunction(() => window.__TOVANE_RUNTIME__?.initialized);
    const print = (html: string) =>
      page.evaluate((html) => {
        const site = { url: "https://files.test/docs/a.html", isClosed: true };
        window.__TOVANE_RUNTIME__?.exportHtmlToPdf(html, "a", site);
      }, html);
    const removed = page.waitForEvent("framedetached");
    await print(`<img src="https://stranger.test/seen"><img src="beside.png">`);
    await removed;
    await print(`<script>location = "https://stranger.test/left"</script>`);
    // A navigation that was blocked leaves its frame on a chrome-error: address, which shows that
    // the attempt was made and failed.
    const left = () => page.frames().some((frame) => frame.url().startsWith("chrome-error:"));
    await expect.poll(left).toBe(true);
    expect(asked).toEqual(["https://files.test/docs/beside.png"]);
  },
);

journey(
  "works without the device's location, and keeps one that it gets",
  async ({ context, page }) => {
    const errors: Error[] = [];
    page.on("pageerror", (error) => errors.push(error));
    // With an empty list no permission is granted, so the reading is refused.
    await context.grantPermissions([]);
    await signIn(page);
    await openSpace(page, "Home").waitFor();
    const refused = await page.evaluate(async () => {
      await window.__TOVANE_RUNTIME__?.location.refreshReading();
      return window.__TOVANE_RUNTIME__?.location.reading;
    });
    // null is the runtime's own answer; a missing runtime would give undefined and fail here.
    expect([refused, errors]).toEqual([null, []]);

    await context.grantPermissions(["geolocation"]);
    await context.setGeolocation({ latitude: 52.5, longitude: 13.4 });
    await openSignedIn(page);
    // Waits until the reading is truthy, as it may arrive after the page has opened.
    const reading = await page.waitForFunction(() => window.__TOVANE_RUNTIME__?.location.reading);
    expect(await reading.jsonValue()).toMatchObject({ latitude: 52.5, longitude: 13.4 });
  },
);
