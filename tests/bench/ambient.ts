/*
 * Builds the program with the assistant's window, starts it on a display of its own, and measures
 * that window in two ways. First it streams replies into a short and a long thread and compares
 * the script time that this costs the client's page. Then it dismisses the assistant and counts
 * frames and messages while it rests, and at last the changes to its elements while it listens.
 * The order matters: the resting figures need the dismissal, and listening would disturb them.
 */
import { execFile } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";
import type { Page } from "playwright-core";
import { signIn } from "#platform/service/sync/testing.ts";
import type { AmbientAction } from "#shared/types/ambient.ts";
import { DesktopProgram } from "../helpers/desktop-program.ts";
import { startDisplay } from "../helpers/display.ts";
import { emptyThread } from "../helpers/page/thread-pane.ts";
import { type ServiceProcess, startService } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";
import { chromiumTraffic } from "./meters/chromium-traffic.ts";
import { watchScriptTime } from "./meters/page-meters.ts";
import { makeThread } from "./meters/remote-threads.ts";

const rounds = 3;
const eventsPerSecond = 100;
const replySeconds = 4;
const restMs = 5000;
const speechMs = 5000;

/** What the voice assistant's window costs the client's page, and what it does by itself. */
export async function measureAmbientWindow(): Promise<Figure[]> {
  // There it finds the packages.
  const build = mkdtempSync("dist/ambient-");
  const endDisplay = await startDisplay();
  let service: ServiceProcess | undefined;
  let program: DesktopProgram | undefined;
  try {
    await buildWithWindow(build);
    service = await startService({ data: join(build, "data"), script: join(build, "service.js") });
    program = new DesktopProgram(service.url, service.data);
    program.script = join(build, "desktop/shell/main.js");
    program.env.ELECTRON_HEADLESS = "0";
    const traffic = chromiumTraffic(program, "ambient:");
    const email = await program.storeAccount();
    const user = await signIn(service.url, email.split("@")[0] as string);
    // The number is half of the messages that the figure names: 10 stands for 20, 2500 for 5,000.
    const short = await makeThread(service.url, user, 10);
    const long = await makeThread(service.url, user, 2500);

    const page = await program.start();
    await emptyThread(page).waitFor();
    const ambient = await program.ambientPage();
    // esbuild, on which tsx is built, can wrap named functions in calls of `__name`. The window
    // has no such global, and evaluated functions that call it would throw.
    await ambient.evaluate("globalThis.__name = (value) => value");
    await ambient.getByText("Threads").waitFor({ state: "detached" });
    const costs = { short: [] as number[], long: [] as number[] };
    // The first of each loads the thread.
    for (let round = 0; round <= rounds; round++) {
      costs.short.push(await streamInto(short, page, ambient));
      costs.long.push(await streamInto(long, page, ambient));
    }
    // Whatever else the machine does only adds to a time.
    const [withLong, withShort] = [costs.long, costs.short].map((ms) => Math.min(...ms.slice(1)));

    // Proves that the count hears the assistant at all. Without it, a count that is deaf would
    // pass for a silent assistant.
    const dismissal = await traffic.during(() => act(ambient, { type: "dismiss" }));
    if (dismissal.told === 0) throw new Error("Nothing is heard of the assistant");
    await page.waitForTimeout(3000);
    // The frames come first and by themselves, so that no screencast runs while the messages are
    // counted.
    const frames = await countPictures(ambient, restMs);
    const rest = await traffic.during(() => page.waitForTimeout(restMs));
    return [
      {
        name: "A streamed event beside 5,000 messages to beside 20",
        value: Number(withLong) / Number(withShort),
        limit: 1.2,
      },
      { name: "Frames of an assistant that rests", value: frames, limit: 0 },
      { name: "Messages meanwhile", value: rest.sent + rest.told, limit: 0 },
      {
        name: "Elements changed beside the meter while somebody speaks",
        value: await changesWhileSpeaking(ambient),
        limit: 0,
      },
    ];
  } finally {
    // The service's script and data lie in the build folder, so it goes last. Whatever never
    // started is still undefined and is passed over.
    await program?.remove();
    await service?.stop();
    endDisplay();
    rmSync(build, { recursive: true, force: true });
  }
}

/** An ordinary build has none. */
async function buildWithWindow(folder: string) {
  const env = { ...process.env, AMBIENT_OVERLAY_ENABLED: "1" };
  // A build that fails rejects here, before any service or program is started.
  await promisify(execFile)(process.execPath, ["--import", "tsx", "scripts/build.ts", folder], {
    env,
  });
}

function act(ambient: Page, action: AmbientAction) {
  return ambient.evaluate((action) => window.ambient?.action(action), action);
}

/** Answers for how many milliseconds the client's page has run its script. */
async function streamInto(threadId: string, page: Page, ambient: Page): Promise<number> {
  await act(ambient, { type: "selectThread", threadId });
  await ambient.getByRole("textbox").waitFor();
  await page.waitForTimeout(1500);
  const scriptMs = await watchScriptTime(page);
  const before = await scriptMs();
  await act(ambient, { type: "submit", text: `[mock:rate,${eventsPerSecond},${replySeconds}]` });
  // The text box is there before the reply too, so waiting for it alone could end at once. "Stop"
  // shows that the reply has begun, and the text box after it that the reply is over.
  await ambient.getByRole("button", { name: "Stop" }).waitFor();
  await ambient.getByRole("textbox").waitFor();
  return (await scriptMs()) - before;
}

/** The browser sends one for each frame that it draws, and one to begin with. */
async function countPictures(page: Page, ms: number): Promise<number> {
  const devtools = await page.context().newCDPSession(page);
  let count = 0;
  devtools.on("Page.screencastFrame", ({ sessionId }) => {
    count++;
    // The browser holds back further frames until earlier ones are acknowledged. Without this the
    // count would stand still however much is drawn.
    void devtools.send("Page.screencastFrameAck", { sessionId });
  });
  await devtools.send("Page.startScreencast", { format: "jpeg", quality: 1 });
  while (count === 0) await page.waitForTimeout(100);
  // Frames that still belong to the beginning fall into this second and are taken off: 2 before
  // and 2 at the end give 0.
  await page.waitForTimeout(1000);
  const before = count;
  await page.waitForTimeout(ms);
  await devtools.send("Page.stopScreencast");
  await devtools.detach();
  return count - before;
}

async function changesWhileSpeaking(ambient: Page): Promise<number> {
  await act(ambient, { type: "enterListen" });
  const meter = ambient.getByTestId("ambient-levels");
  await meter.waitFor();
  await ambient.waitForTimeout(1000);
  const changed = await meter.evaluate(async (bars, ms) => {
    const count = { bars: 0, others: 0 };
    const observer = new MutationObserver((changes) => {
      // `contains` is true of the meter itself as well, so a change to its own attributes counts
      // as one of the bars.
      for (const { target } of changes) count[bars.contains(target) ? "bars" : "others"]++;
    });
    const all = { subtree: true, childList: true, attributes: true, characterData: true };
    observer.observe(document, all);
    await new Promise((resolve) => setTimeout(resolve, ms));
    observer.disconnect();
    return count;
  }, speechMs);
  // No change elsewhere means something only if the meter moves, so its elements have to change
  // and frames have to be drawn.
  const isDrawn = changed.bars > 0 && (await countPictures(ambient, 1000)) > 0;
  await act(ambient, { type: "dismiss" });
  if (!isDrawn) throw new Error("The meter stands still");
  return changed.others;
}
