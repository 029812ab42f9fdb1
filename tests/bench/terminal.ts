import type { Terminal } from "@xterm/xterm";
import type { Page } from "playwright-core";
import { DesktopProgram } from "../helpers/desktop-program.ts";
import type { ServiceProcess } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";
import { metricsOf } from "./meters/page-meters.ts";

const frameMs = 1000 / 60;
const lines = 3_000_000;
const keys = 100;

declare global {
  interface Window {
    /** Of the terminal that was opened last. */
    benchedEmulator?: Terminal;
  }
}

/** How shells of this device stand a flood of output, their own and that of another tab. */
export async function measureTerminals(service: ServiceProcess): Promise<Figure[]> {
  const program = new DesktopProgram(service.url, service.data);
  try {
    await program.storeAccount();
    const page = await program.start();
    await page.waitForFunction(
      () =>
        window.__TOVANE_RUNTIME__?.computer.currentDeviceComputer?.connection_state === "online",
    );
    await openTerminal(page);
    const ratio = (await timeOf(page, `seq ${lines}`)) / (await timeOfEmulator(page));
    const { promptMs, growth } = await stopFlood(page);
    await page.keyboard.type("while :; do seq 1000; done\n");
    await openTerminal(page);
    const late = await countLateEchoes(page);
    return [
      { name: "20 MB of output to the emulator alone", value: ratio, limit: 1.2, unit: " ×" },
      { name: "Prompt after a flood", value: promptMs / frameMs, limit: 30, unit: " frames" },
      { name: "Memory after 10 s of a flood to 1 s", value: growth, limit: 1.1, unit: " ×" },
      { name: `Late among ${keys} keys beside a flood`, value: late, limit: keys / 20 },
    ];
  } finally {
    await program.remove();
  }
}

/** Opens one in a new tab, and waits for its prompt. */
async function openTerminal(page: Page) {
  await page.evaluate(async () => {
    const { computer, terminal } = window.__TOVANE_RUNTIME__ ?? {};
    await terminal?.openTerminal({ computerId: computer?.deviceComputerId ?? "" });
  });
  // Its picture can't be read, so the emulator tells what it has drawn.
  await page.waitForFunction(() => {
    const tab = window.__TOVANE_RUNTIME__?.panes.work.activeTab;
    const connection = tab && Reflect.get(tab, "connection");
    const emulator: Terminal | undefined = connection?.screen.terminal;
    window.benchedEmulator = emulator;
    return emulator?.element?.contains(document.activeElement);
  });
  await timeOf(page, "true");
}

/** From Enter until the emulator has drawn all that the command prints. */
async function timeOf(page: Page, command: string): Promise<number> {
  const end = `end-${Math.random()}`;
  await page.keyboard.type(`${command}; echo ${end} | tr e E`);
  await page.waitForTimeout(300);
  const startedAt = Date.now();
  await page.keyboard.press("Enter");
  await waitForText(page, end.replace("e", "E"));
  return Date.now() - startedAt;
}

async function waitForText(page: Page, text: string) {
  await page.waitForFunction((text) => {
    const buffer = window.benchedEmulator?.buffer.active;
    if (!buffer) return false;
    const end = buffer.baseY + buffer.cursorY;
    return [0, 1, 2].some((up) =>
      buffer
        .getLine(end - up)
        ?.translateToString()
        .includes(text),
    );
  }, text);
}

/** For the same text, without a shell. */
function timeOfEmulator(page: Page): Promise<number> {
  return page.evaluate(async (lines) => {
    const text = Array.from({ length: lines }, (_, index) => `${index + 1}\r\n`).join("");
    const startedAt = performance.now();
    // In the pieces in which a shell's output comes; it takes no more than 50 MB at once.
    for (let at = 0; at < text.length; at += 65_536) {
      const piece = text.slice(at, at + 65_536);
      await new Promise<void>((done) => window.benchedEmulator?.write(piece, done));
    }
    return performance.now() - startedAt;
  }, lines);
}

async function stopFlood(page: Page) {
  const metric = await metricsOf(page);
  const devtools = await page.context().newCDPSession(page);
  const usedMemory = async () => {
    await devtools.send("HeapProfiler.collectGarbage");
    return metric("JSHeapUsedSize");
  };
  await page.keyboard.type("yes\n");
  await page.waitForTimeout(1000);
  const early = await usedMemory();
  await page.waitForTimeout(9000);
  const growth = (await usedMemory()) / early;
  const startedAt = Date.now();
  await page.keyboard.press("Control+c");
  await waitForText(page, "^C");
  return { promptMs: Date.now() - startedAt, growth };
}

/** Of keys typed at the prompt, how many did not show within two frames. */
async function countLateEchoes(page: Page): Promise<number> {
  const echoes = await page.evaluateHandle(() => {
    const echoes = { times: [] as number[], typed: [] as number[], column: 0 };
    addEventListener("keydown", ({ timeStamp }) => echoes.typed.push(timeStamp), true);
    window.benchedEmulator?.onRender(() => {
      const { cursorX = 0 } = window.benchedEmulator?.buffer.active ?? {};
      for (; echoes.column < cursorX; echoes.column++) {
        const typedAt = echoes.typed.shift();
        if (typedAt) echoes.times.push(performance.now() - typedAt);
      }
    });
    return echoes;
  });
  for (let line = 0; line < keys / 20; line++) {
    // A line that is full would go on in the next one.
    await page.keyboard.press("Control+u");
    await page.waitForTimeout(300);
    await echoes.evaluate((echoes) => {
      echoes.typed = [];
      echoes.column = window.benchedEmulator?.buffer.active.cursorX ?? 0;
    });
    await page.keyboard.type("abcd ".repeat(4), { delay: 50 });
  }
  await page.waitForTimeout(500);
  const times = await echoes.evaluate(({ times }) => times);
  return keys - times.filter((ms) => ms <= 2 * frameMs).length;
}
