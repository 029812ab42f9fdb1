import { existsSync } from "node:fs";

// Runs before a command that goes by the settings of this checkout. What the terminal sets wins, also when it is empty.

if (existsSync(".env")) process.loadEnvFile();
