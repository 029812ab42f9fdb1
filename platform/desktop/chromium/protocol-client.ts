import { execFileSync } from "node:child_process";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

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
    /** Where the desktop looks for the user's programs. */
    private readonly dataFolder: string,
    private readonly command: string[],
  ) {
    this.fileName = `${programId(name)}.desktop`;
  }

  isDefault(scheme: string): boolean {
    return readDefault(scheme) === this.fileName;
  }

  makeDefault(scheme: string): boolean {
    const folder = join(this.dataFolder, "applications");
    const path = join(folder, this.fileName);
    const last = /^MimeType=(.*)$/m.exec(readText(path))?.[1] ?? "";
    const types = new Set([...last.split(";").filter(Boolean), mimeType(scheme)]);
    const quote = (part: string) => `"${part.replace(/["\\`$]/g, "\\$&").replaceAll("%", "%%")}"`;
    const command = this.command.map(quote).join(" ");
    try {
      mkdirSync(folder, { recursive: true });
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
    const folders = [this.dataFolder, "/usr/local/share", "/usr/share"];
    const texts = folders.map((folder) => readText(join(folder, "applications", fileName)));
    return /^Name=(.*)$/m.exec(texts.find(Boolean) ?? "")?.[1] ?? "";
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
