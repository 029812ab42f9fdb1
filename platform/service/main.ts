import { join } from "node:path";
import { parseArgs } from "node:util";
import { createSecret } from "#shared/device/server-proof.ts";
import { createService } from "./app.ts";
import { systemClock } from "./clock.ts";
import { openDataFolder } from "./data-folder.ts";
import { servePages } from "./pages.ts";
import { printPlainErrors } from "./plain-errors.ts";
import { serve } from "./server.ts";
import { readPort, readSettings } from "./settings.ts";

async function start() {
  printPlainErrors();
  // Open connections end with the process: a client that gets no answer has to ask again anyway.
  // A terminal and npm both pass on Ctrl+C, so the signal may come twice.
  // "disconnect" is the end of a launcher that has started the service for itself.
  for (const end of ["SIGINT", "SIGTERM", "disconnect"]) process.on(end, () => process.exit(0));

  const { values: options } = parseArgs({ options: { "sync-delay": { type: "string" } } });
  const SERVICE_SYNC_DELAY = options["sync-delay"] ?? process.env.SERVICE_SYNC_DELAY;
  const port = readPort(process.env, "SERVICE_PORT") ?? 4680;
  const pages = servePages(join(import.meta.dirname, "pages"));
  const dataFolder = process.env.SERVICE_DATA || ".data";
  const { url } = await serve(port, async (takenPort) => {
    const settings = readSettings({ ...process.env, SERVICE_SYNC_DELAY }, takenPort);
    // The programs that the service starts get its environment.
    delete process.env.MODEL_KEY;
    const database = await openDataFolder(dataFolder);
    createSecret(dataFolder);
    return createService({
      clock: systemClock,
      database,
      settings,
      dataFolder,
      build: Number(import.meta.env.BUILD_NUMBER),
      computerScript: join(import.meta.dirname, "computer.js"),
      postgresScript: join(import.meta.dirname, "postgres.js"),
      desktop: {
        script: join(import.meta.dirname, "desktop/shell/main.js"),
        version: import.meta.env.APP_VERSION,
      },
      print: console.log,
      pages,
    });
  });
  console.log(url);
  goOnAfterErrors();
}

/** One that nobody has caught, as a write on a full disk, must not end the work of everybody. */
function goOnAfterErrors() {
  for (const event of ["uncaughtException", "unhandledRejection"]) process.on(event, console.error);
  // Nobody may read the output any more, of which each line would be another error.
  for (const stream of [process.stdout, process.stderr]) stream.on("error", () => {});
}

start().catch((error: Error) => {
  console.error(error.message);
  process.exit(1);
});
