const systems: Record<string, string> = { darwin: "mac", win32: "win" };
const processors: Record<string, string> = { x64: "x86-64", ia32: "x86-32" };
const processor = processors[process.arch] ?? process.arch;

/** By the names of the calls: what is the same for all extensions here. */
export const usualAnswers = new Map<string, unknown>([
  ["extension.isAllowedFileSchemeAccess", false],
  ["extension.isAllowedIncognitoAccess", false],
  [
    "runtime.getPlatformInfo",
    { os: systems[process.platform] ?? "linux", arch: processor, nacl_arch: processor },
  ],
  // A later version comes with the row of the extension.
  ["runtime.requestUpdateCheck", { status: "no_update" }],
  ["runtime.setUninstallURL", undefined],
]);
