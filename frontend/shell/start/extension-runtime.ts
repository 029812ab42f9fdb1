import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import type { Windows } from "#platform/desktop/contract.ts";
import type {
  ExtensionRuntimeModules,
  RuntimeLogEvent,
  RuntimeLogger,
} from "#platform/extension-runtime/contract.ts";
import { attempt } from "#shared/attempt.ts";
import { textOf } from "#shared/json.ts";
import type { ShellEnvironment, Variables } from "./environment.ts";

/** The package that gives extensions their API. It lies beside the program and is not built into it. */
export class ExtensionRuntime {
  private readonly sourceFolder: string;

  /** Throws when the package is missing. */
  constructor({ resourcesPath }: { resourcesPath: string }) {
    const place = join(resourcesPath, "packages", "extension-runtime");
    if (!existsSync(join(place, "package.json"))) {
      throw new Error(`The extension runtime is not in ${place}.`);
    }
    this.sourceFolder = join(place, "src");
  }

  load<Name extends keyof ExtensionRuntimeModules>(
    name: Name,
  ): Promise<ExtensionRuntimeModules[Name]> {
    return import(/* @vite-ignore */ pathToFileURL(join(this.sourceFolder, `${name}.js`)).href);
  }

  /** The package reads these back in processes of its own. */
  async stampValues(variables: Variables) {
    const contractFile = join(this.sourceFolder, "chrome-api-contract.json");
    variables.TOVANE_CHROME_API_CONTRACT ||= readFileSync(contractFile, "utf8");
    const { installChromeApiIpc } = await this.load("ipc-client");
    variables.TOVANE_ELECTRON_IPC_CLIENT_INSTALL_SOURCE ||= String(installChromeApiIpc);
  }
}

/** The shell reports no crashes itself: errors leave the machine by way of the pages. */
export function extensionLogger(
  windows: Windows,
  { debugsExtensions }: ShellEnvironment,
): RuntimeLogger {
  const take = ({ level, source, message, context, err }: RuntimeLogEvent) => {
    const line = [`[ext-runtime:${level}:${source}]`, message, context];
    if (level === "warn") return console.warn(...line, err ?? "");
    if (level !== "error") return debugsExtensions ? console.log(...line) : undefined;
    console.error(...line, err ?? "");
    const payload = { source, message, context, err: err ? plainError(err) : null };
    for (const page of windows.pages()) attempt(() => page.send("tovane:runtime-error", payload));
  };
  return {
    level: debugsExtensions ? "debug" : "warn",
    sink: (event) => attempt(() => take(event)),
  };
}

function plainError(error: Partial<Error>) {
  return {
    name: error.name || "Error",
    message: error.message || String(error),
    stack: textOf(error.stack) ?? null,
  };
}
