import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";

/** By this name the desktop knows the program, its windows and its entry in the menu. */
export function programId(name: string): string {
  const words = name.toLowerCase().replace(/[^\w]+/g, "-");
  return words.replace(/-$/, "");
}

/** Which program opens the addresses of a scheme, as the desktop's settings have it. */
export class ProtocolClient {
  private readonly fileName: string;

  constructor(
    private readonly name: string,
    private readonly command: string[],
    /** Where the desktop looks for the user's programs, and for what the user has chosen. */
    private readonly folders: { data: string; settings: string },
  ) {
    this.fileName = `${programId(name)}.desktop`;
  }

  isDefault(scheme: string): boolean {
    // `xdg-mime` takes most of a second to answer, in which no window of the program does anything.
    if (!existsSync(this.entryPath)) return false;
    return (this.chosenDefault(scheme) ?? readDefault(scheme)) === this.fileName;
  }

  makeDefault(scheme: string): boolean {
    const path = this.entryPath;
    const last = /^MimeType=(.*)$/m.exec(readText(path))?.[1] ?? "";
    const types = new Set([...last.split(";").filter(Boolean), mimeType(scheme)]);
    const quote = (part: string) => `"${part.replace(/["\\`$]/g, "\\$&").replaceAll("%", "%%")}"`;
    const command = this.command.map(quote).join(" ");
    try {
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(
        path,
        `[Desktop Entry]
Type=Application
Name=${this.name}
Exec=${command} %u
MimeType=${[...types].join(";")};
`,
      );
      execFileSync("xdg-mime", ["default", this.fileName, mimeType(scheme)], { stdio: "ignore" });
    } catch {
      return false;
    }
    return this.isDefault(scheme);
  }

  nameOf(scheme: string): string {
    const fileName = readDefault(scheme);
    if (!fileName) return "";
    const folders = [this.folders.data, "/usr/local/share", "/usr/share"];
    const texts = folders.map((folder) => readText(join(folder, "applications", fileName)));
    return /^Name=(.*)$/m.exec(texts.find(Boolean) ?? "")?.[1] ?? "";
  }

  private get entryPath(): string {
    return join(this.folders.data, "applications", this.fileName);
  }

  /** What the user has chosen, which goes before all else; null if that is for `xdg-mime` to find out. */
  private chosenDefault(scheme: string): string | null {
    // Some desktops have a list of their own, such as "gnome-mimeapps.list".
    if (filesIn(this.folders.settings).some((name) => name.endsWith("-mimeapps.list"))) return null;
    const text = readText(join(this.folders.settings, "mimeapps.list"));
    const [, defaults = ""] = text.split(/^\[Default Applications\]$/m);
    const [lines = ""] = defaults.split(/^\[/m);
    const line = lines.split("\n").find((one) => one.startsWith(`${mimeType(scheme)}=`));
    return line?.split("=")[1]?.split(";")[0]?.trim() || null;
  }
}

const mimeType = (scheme: string) => `x-scheme-handler/${scheme}`;

function readDefault(scheme: string): string {
  try {
    return execFileSync("xdg-mime", ["query", "default", mimeType(scheme)], {
      encoding: "utf8",
      stdio: ["ignore", "pipe", "ignore"],
    }).trim();
  } catch {
    return "";
  }
}

function readText(path: string): string {
  try {
    return readFileSync(path, "utf8");
  } catch {
    return "";
  }
}

function filesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
