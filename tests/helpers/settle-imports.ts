import { afterAll, vi } from "vitest";

/**
 * The files of a worker share their modules. One that is still being fetched when its file ends never comes, and keeps
 * the next file that needs it waiting.
 */
afterAll(() => vi.dynamicImportSettled());
