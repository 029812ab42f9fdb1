import { join } from "node:path";
import { ownValue } from "#shared/json.ts";
import { schemeOf } from "#shared/url/own-schemes.ts";
import { type BuildEnv, stampBuildEnv } from "./build-env.ts";

export type Variables = Record<string, string | undefined>;

/** How the process was started. */
export interface Launch {
  isPackaged: boolean;
  argv: string[];
  platform: string;
  variables: Variables;
  buildEnv?: BuildEnv;
}

/** What is fixed at the start of the shell. */
export interface ShellEnvironment extends Launch {
  /** "prod", "dev" or "local". */
  tovaneEnv: string;
  appName: string;
  /** Without its ending. */
  iconName: string;
  /** Of the links that the system hands to this program. */
  protocolScheme: string;
  isHeadless: boolean;
  isE2E: boolean;
  /** The local daemon has launched the program. */
  isComputerMode: boolean;
  debugsExtensions: boolean;
  /** By which several runs are told apart; empty for none. */
  debugProfileName: string;
  /** That, or what else tells an automated run from the user's. */
  debugAppInstanceName: string;
  /** Null where nobody may inspect the pages. */
  debugPort: string | null;
  /** Where tools of this machine ask what the program does; "0" takes a free one. */
  debugServerPort: string;
  /** 0 for none. */
  idleTimeoutMs: number;
  /** Set when the program only installs the daemon, or removes it. */
  installArgs: InstallArgs | null;
}

export interface InstallArgs {
  task: "install" | "uninstall";
  statusPath: string | null;
  token: string | null;
}

const appNames = { local: "Tovane (Local)", dev: "Tovane (Dev)" };

/** Where nobody names another. Builds of the three environments can be inspected side by side. */
const DEBUG_PORT_BY_ENV = { local: "9222", dev: "9223", prod: "9224" };
const DEBUG_SERVER_PORTS = { local: "9422", dev: "9423", prod: "9424" };

/** Throws a sentence when nothing names the environment. */
export function readEnvironment(launch: Launch): ShellEnvironment {
  const { variables } = launch;
  const tovaneEnv = stampBuildEnv({ ...launch, env: variables });
  const isProd = tovaneEnv === "prod";
  const isE2E = variables.TOVANE_E2E === "1";
  const debugProfileName = variables.ELECTRON_DEBUG_NAME || variables.TOVANE_DEBUG_NAME || "";
  const debugAppInstanceName = debugProfileName || (isE2E ? "E2E" : "");
  const idleTimeout = variables.ELECTRON_IDLE_TIMEOUT || variables.TOVANE_IDLE_TIMEOUT || "";
  const baseName = ownValue(appNames, tovaneEnv) ?? "Tovane";
  return {
    ...launch,
    tovaneEnv,
    appName: debugAppInstanceName ? `${baseName} [${debugAppInstanceName}]` : baseName,
    iconName: isProd ? "icon" : `icon-${tovaneEnv}`,
    protocolScheme: schemeOf(tovaneEnv),
    isHeadless: variables.ELECTRON_HEADLESS === "1",
    isE2E,
    isComputerMode: variables.TOVANE_MODE === "computer",
    debugsExtensions: variables.TOVANE_EXTENSION_DEBUG === "1",
    debugProfileName,
    debugAppInstanceName,
    debugPort: debugPortOf(tovaneEnv, variables),
    debugServerPort:
      variables.TOVANE_DEBUG_SERVER_PORT ||
      (ownValue(DEBUG_SERVER_PORTS, tovaneEnv) ?? DEBUG_SERVER_PORTS.prod),
    idleTimeoutMs: Math.max(0, Number.parseInt(idleTimeout, 10) || 0),
    installArgs: parseInstallArgs(launch.argv, variables),
  };
}

/** Each environment and each debug profile has its own, in the system's folder for such data. */
export function userDataFolder({ variables, appName }: ShellEnvironment, appData: string): string {
  return variables.ELECTRON_USER_DATA_DIR || join(appData, appName);
}

const linkForm = /^(https?|tovane(-\w+)?):\/\//i;
/** A single letter before the colon is a disk of Windows. */
const addressForm = /^[a-z][a-z\d+.-]+:./i;

/** The first argument that is a web address or a link of one of our schemes, else the first other address. */
export function findLaunchUrl(argv: readonly unknown[]): string | null {
  const texts = argv.filter((value) => typeof value === "string");
  const find = (form: RegExp) => texts.find((text) => form.test(text));
  return find(linkForm) ?? find(addressForm) ?? null;
}

/** Every user of the machine reaches such a port, and by it the pages, their computers and the vault. So none opens unasked. */
function debugPortOf(tovaneEnv: string, variables: Variables): string | null {
  if (variables.ELECTRON_DEBUG_PORT) return variables.ELECTRON_DEBUG_PORT;
  if (variables.TOVANE_ENABLE_REMOTE_DEBUG !== "1") return null;
  return ownValue(DEBUG_PORT_BY_ENV, tovaneEnv) ?? DEBUG_PORT_BY_ENV.prod;
}

function parseInstallArgs(argv: string[], variables: Variables): InstallArgs | null {
  const isRemoval = argv.includes("--uninstall-daemon");
  const isInstallation =
    argv.includes("--install-daemon") || variables.TOVANE_INSTALL_DAEMON === "1";
  if (!isInstallation && !isRemoval) return null;
  const after = (name: string) => {
    const value = argv.find((_, index) => argv[index - 1] === name);
    return value?.startsWith("--") ? undefined : value;
  };
  return {
    task: isRemoval ? "uninstall" : "install",
    statusPath: after("--status-file") || variables.TOVANE_INSTALL_STATUS_FILE || null,
    token: after("--token") || variables.TOVANE_INSTALL_TOKEN || null,
  };
}
