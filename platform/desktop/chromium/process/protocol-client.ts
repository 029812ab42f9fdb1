import { execFile } from "node:child_process";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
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
    private readonly icon: string,
    /** Where the desktop looks for the user's programs, and for what the user has chosen. */
    private readonly folders: { data: string; settings: string },
  ) {
    this.fileName = `${programId(name)}.desktop`;
  }

  async isDefault(scheme: string): Promise<boolean> {
    return this.findDefault(scheme) === this.fileName;
  }

  /** Also renews the program's entry: its folder may have been moved, and Node.js updated. */
  async makeDefault(scheme: string): Promise<boolean> {
    const isDefault = await this.isDefault(scheme);
    if (isDefault && this.isTrial) return true;
    try {
      this.writeEntry(new Set([...this.claimedTypes, mimeType(scheme)]));
      if (isDefault) return true;
      await run("xdg-mime", ["default", this.fileName, mimeType(scheme)]);
    } catch {
      return false;
    }
    return this.isDefault(scheme);
  }

  async nameOf(scheme: string): Promise<string> {
    const fileName = this.findDefault(scheme);
    if (!fileName) return "";
    const texts = this.programFolders.map((folder) => readText(join(folder, fileName)));
    return /^Name=(.*)$/m.exec(texts.find(Boolean) ?? "")?.[1] ?? "";
  }

  /** The entry opens another data folder. Who has only tried this one is to find their own by the entry afterwards. */
  private get isTrial(): boolean {
    const folder = this.command.find((part) => part.startsWith("ELECTRON_USER_DATA_DIR="));
    const entry = readText(this.entryPath);
    return entry !== "" && folder !== undefined && !entry.includes(` ${quote(folder)} `);
  }

  private writeEntry(types: ReadonlySet<string>) {
    const entry = `[Desktop Entry]
Type=Application
Name=${this.name}
Icon=${this.icon}
Exec=${this.command.map(quote).join(" ")} %u
MimeType=${[...types].join(";")};
`;
    if (readText(this.entryPath) === entry) return;
    mkdirSync(dirname(this.entryPath), { recursive: true });
    writeFileSync(this.entryPath, entry);
  }

  private get entryPath(): string {
    return join(this.folders.data, "applications", this.fileName);
  }

  /** What the program has been made the default for, which it may have lost since. */
  private get claimedTypes(): string[] {
    const list = /^MimeType=(.*)$/m.exec(readText(this.entryPath))?.[1] ?? "";
    return list.split(";").filter(Boolean);
  }

  /** The user's own goes before those of the system. */
  private get programFolders(): string[] {
    const { XDG_DATA_DIRS } = process.env;
    const folders = [this.folders.data, ...partsOf(XDG_DATA_DIRS || "/usr/local/share:/usr/share")];
    return folders.map((folder) => join(folder, "applications"));
  }

  /**
   * Looks where desktops do: at what was chosen, and then at what is installed. `xdg-mime` finds the same, but takes up
   * to a second of a processor, and to start it holds up all windows.
   */
  private findDefault(scheme: string): string {
    const { XDG_CONFIG_DIRS, XDG_CURRENT_DESKTOP = "" } = process.env;
    const settings = [this.folders.settings, ...partsOf(XDG_CONFIG_DIRS || "/etc/xdg")];
    // Some desktops have a list of their own, such as "gnome-mimeapps.list".
    const prefixes = partsOf(XDG_CURRENT_DESKTOP.toLowerCase()).map((desktop) => `${desktop}-`);
    const lists = [...settings, ...this.programFolders].flatMap((folder) =>
      [...prefixes, ""].map((prefix) => join(folder, `${prefix}mimeapps.list`)),
    );
    const caches = this.programFolders.map((folder) => join(folder, "mimeinfo.cache"));
    for (const path of [...lists, ...caches]) {
      const [, chosen = ""] = readText(path).split(/^\[(?:Default Applications|MIME Cache)\]$/m);
      const lines = chosen.split(/^\[/m)[0]?.split("\n") ?? [];
      const line = lines.find((one) => one.startsWith(`${mimeType(scheme)}=`));
      const fileName = line?.split("=")[1]?.split(";")[0]?.trim();
      if (fileName) return fileName;
    }
    return "";
  }
}

/** Without a desktop `xdg-open` takes quotes for letters, so there are none but where a desktop needs them. */
function quote(part: string): string {
  const text = part.replaceAll("%", "%%");
  return /[^\w%+,./:=@-]/.test(text) ? `"${text.replace(/["\\`$]/g, "\\$&")}"` : text;
}

const partsOf = (list: string) => list.split(":").filter(Boolean);

const mimeType = (scheme: string) => `x-scheme-handler/${scheme}`;

function readText(path: string): string {
  try {
    return readFileSync(path, "utf8");
  } catch {
    return "";
  }
}
