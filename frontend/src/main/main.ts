import { startBootWatch } from "./boot/boot-watch.ts";

// This file holds the boot watch and nothing else: what the rest of the page imports runs only
// after it, and an error in any of that shows on the screen.
startBootWatch();
void import("./page.tsx");
