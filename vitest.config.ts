import { defineConfig } from "vitest/config";
import { defineBuildSettings } from "./scripts/vite/build-settings.ts";
import { decorators } from "./scripts/vite/decorators.ts";
import { messageCatalogs, messageMacros } from "./scripts/vite/messages.ts";

export default defineConfig({
  define: defineBuildSettings(),
  plugins: [messageMacros(), messageCatalogs(), decorators()],
  test: {
    include: ["{frontend,shared,platform,scripts}/**/*.test.{ts,tsx}"],
  },
});
