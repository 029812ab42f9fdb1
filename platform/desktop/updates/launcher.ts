import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { chosenProgram } from "./chosen-program.ts";

// What is started of a packaged program. It runs the newest version, and so has to understand all that come.

/** Both by the folder of the program. */
declare const LAUNCHER: string;
declare const SCRIPT: string;
declare const VERSION: string;

const root = import.meta.filename.slice(0, -LAUNCHER.length);
await import(pathToFileURL(join(chosenProgram(root, VERSION), SCRIPT)).href);
