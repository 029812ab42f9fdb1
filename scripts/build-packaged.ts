import { packageProgram } from "./package-program.ts";

// The desktop program with its pages inside. `API_URL` and `SYNC_SERVICE_URL` name its service.

await packageProgram(process.argv[2] ?? "dist/packaged");
