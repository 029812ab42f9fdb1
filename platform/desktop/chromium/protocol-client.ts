import { execFile } from "node:child_process";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { promisify } from "node:util";

const run = promisify(execFile);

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

  async isDefault(scheme: string): Promise<boolean> {
    // `xdg-mime` takes up to a second of a processor to answer.
    if (!this.claimedTypes.includes(mimeType(scheme))) return false;
    return (await this.findDefault(scheme)) === this.fileName;
  }

  async makeDefault(scheme: string): Promise<boolean> {
    const types = new Set([...this.claimedTypes, mimeType(scheme)]);
    const command = this.command.map(quote).join(" ");
    try {
      mkdirSync(dirname(this.entryPath), { recursive: true });
      writeFileSync(
        this.entryPath,
        `[Desktop Entry]
Type=Application
Name=${this.name}
Exec=${command} %u
MimeType=${[...types].join(";")};
`,
      );
      await run("xdg-mime", ["default", this.fileName, mimeType(scheme)]);
    } catch {
      return false;
    }
    return this.isDefault(scheme);
  }

  async nameOf(scheme: string): Promise<string> {
    const fileName = await this.findDefault(scheme);
    if (!fileName) return "";
    const folders = [this.folders.data, "/usr/local/share", "/usr/share"];
    const texts = folders.map((folder) => readText(join(folder, "applications", fileName)));
    return /^Name=(.*)$/m.exec(texts.find(Boolean) ?? "")?.[1] ?? "";
  }

  private get entryPath(): string {
    return join(this.folders.data, "applications", this.fileName);
  }

  /** What the program has been made the default for, which it may have lost since. */
  private get claimedTypes(): string[] {
    const list = /^MimeType=(.*)$/m.exec(readText(this.entryPath))?.[1] ?? "";
    return list.split(";").filter(Boolean);
  }

  private async findDefault(scheme: string): Promise<string> {
    return this.chosenDefault(scheme) ?? (await readDefault(scheme));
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

/** Without a desktop `xdg-open` takes quotes for letters, so there are none but where a desktop needs them. */
function quote(part: string): string {
  const text = part.replaceAll("%", "%%");
  return /[^\w%+,./:=@-]/.test(text) ? `"${text.replace(/["\\`$]/g, "\\$&")}"` : text;
}

const mimeType = (scheme: string) => `x-scheme-handler/${scheme}`;

async function readDefault(scheme: string): Promise<string> {
  const answer = await run("xdg-mime", ["query", "default", mimeType(scheme)]).catch(() => null);
  return answer?.stdout.trim() ?? "";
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
