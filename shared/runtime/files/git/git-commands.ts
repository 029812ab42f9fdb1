/** Texts that a computer's shell runs. A name in them is one argument, whatever signs it has. */
export interface GitCommands {
  git(checkoutPath: string, args: readonly string[]): string;
  readFile(path: string): string;
  /** What a command prints, byte by byte. */
  asBase64?(command: string): string;
}

/** A checkout may be read while it changes, so nothing is locked. A file name is never a pattern. */
const gitOptions = ["--no-optional-locks", "--literal-pathspecs"];

export function gitCommandsFor(platform: string): GitCommands {
  return platform === "win32" ? windowsCommands : posixCommands;
}

const posixCommands: GitCommands = {
  git: (checkoutPath, args) =>
    `cd ${posixQuoted(checkoutPath)} && git ${[...gitOptions, ...args].map(posixQuoted).join(" ")}`,
  readFile: (path) => `cat ${posixQuoted(path)}`,
  asBase64: (command) => `${command} | base64`,
};

const windowsCommands: GitCommands = {
  git: (checkoutPath, args) =>
    powerShell(
      `Set-Location -LiteralPath ${powerShellQuoted(checkoutPath)} -ErrorAction Stop`,
      `git ${[...gitOptions, ...args].map(powerShellQuoted).join(" ")}`,
      "exit $LASTEXITCODE",
    ),
  readFile: (path) =>
    powerShell(
      `Get-Content -Raw -Encoding UTF8 -LiteralPath ${powerShellQuoted(path)} -ErrorAction Stop`,
    ),
};

function posixQuoted(text: string): string {
  return `'${text.replaceAll("'", `'"'"'`)}'`;
}

/** PowerShell takes typographic quotes for plain ones. */
function powerShellQuoted(text: string): string {
  return `'${text.replaceAll(/['\u2018-\u201b]/g, "$&$&")}'`;
}

/** Encoded, since the shell before it would read an "&" in a file name as the start of a command. */
function powerShell(...lines: string[]): string {
  const script = ["[Console]::OutputEncoding = [Text.Encoding]::UTF8", ...lines].join("\n");
  const units = new Uint8Array(
    Uint16Array.from(script.split(""), (sign) => sign.charCodeAt(0)).buffer,
  );
  return `powershell -NoProfile -EncodedCommand ${btoa(String.fromCharCode(...units))}`;
}
