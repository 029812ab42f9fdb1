/*
 * Draws the run's name on a canvas inside the focused window's page and makes the result the dock
 * icon. Drawing needs a document, so drawBadge is sent to the page as source text and its answer
 * comes back as a string. Without a focused window or a 2D context the icon stays as it was, and
 * an error is only logged.
 */
import { toError } from "#shared/to-error.ts";
import type { Shell } from "../shell.ts";

/** Gives the program of an automated run a picture of its own in the dock, by which it is told from the user's. */
export async function drawAutomationBadge({ registry, host, dock, environment }: Shell) {
  try {
    const page = registry.getFocusedWindow()?.page;
    // As JSON the name becomes a quoted literal, so a quote or backslash in it cannot break the
    // script.
    const label = JSON.stringify(environment.debugAppInstanceName);
    const picture = await page?.executeJavaScript(`(${drawBadge})(${label})`);
    if (picture) dock.setIcon(host.images.fromDataURL(String(picture)));
  } catch (error) {
    console.error("[E2E] Dock icon setup failed:", toError(error).message);
  }
}

/** Runs in the page, so it knows nothing of this module. Answers a data address. */
function drawBadge(label: string): string | undefined {
  const size = 256;
  const usableWidth = 216;
  const fontSize = 76;
  const smallestFont = 28;
  const lineHeight = 1.15 * fontSize;
  const canvas = document.createElement("canvas");
  canvas.width = size;
  canvas.height = size;
  const context = canvas.getContext("2d");
  if (!context) return;
  const widthOf = (text: string) => context.measureText(text).width;
  const setFont = (weight: number, pixels: number) => {
    context.font = `${weight} ${pixels}px system-ui, sans-serif`;
  };

  context.fillStyle = "#1a1a1a";
  context.roundRect(0, 0, size, size, 48);
  context.fill();
  context.textAlign = "center";
  context.textBaseline = "alphabetic";
  context.fillStyle = "#666";
  setFont(500, 24);
  context.fillText("E2E", size / 2, 38);

  context.fillStyle = "#fff";
  setFont(600, fontSize);
  const lines: string[] = [];
  for (const word of label.split(/[-_\s]+/).filter(Boolean)) {
    // Words share a line while they fit, joined by a hyphen whatever stood between them: "a_b"
    // becomes "a-b".
    const joined = [...lines.slice(-1), word].join("-");
    if (lines.length > 0 && widthOf(joined) <= usableWidth) lines[lines.length - 1] = joined;
    else lines.push(word);
  }
  const [only = ""] = lines;
  if (lines.length === 1 && widthOf(only) > usableWidth) {
    // The first half takes the odd letter: nine letters give five and four.
    const half = Math.ceil(only.length / 2);
    lines.splice(0, 1, only.slice(0, half), only.slice(half));
  }
  // Centres the block: one line has its baseline at 150 - 43.7 + 26.6 = 132.9, two have theirs at
  // 89.2 and 176.6.
  let baseline = (size + 44) / 2 - (lines.length * lineHeight) / 2 + 0.35 * fontSize;
  for (const line of lines) {
    let pixels = fontSize;
    setFont(600, pixels);
    while (widthOf(line) > usableWidth && pixels > smallestFont) {
      pixels -= 2;
      setFont(600, pixels);
    }
    context.fillText(line, size / 2, baseline);
    baseline += lineHeight;
  }
  return canvas.toDataURL("image/png");
}
