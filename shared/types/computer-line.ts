/**
 * What a computer's program says to the service and to the desktop program, and they to it: records of JSON. On the
 * web socket each is a text message, on the device's own socket a line.
 */

import type { FsEntryType } from "../sync/fs-entry.ts";
import type { AppEvent } from "./app-preview.ts";
import type { FoundLine } from "./content-search.ts";
import type { InputMark, TerminalView } from "./terminal.ts";
import type { AppUpdateReport } from "./updates.ts";

export const computerPath = "/ws/computer";

/** The variable in which a program that the service starts finds its token. */
export const computerTokenVariable = "COMPUTER_TOKEN";

/** Pages warn when the program speaks another version. */
export const computerProtocolVersion = 9;

/** What a computer answers whose program is too old, or too new, for a method. */
export function lacksMethod(method: string): string {
  return `This computer has no method "${method}".`;
}

/** On both lines either side may call the other. */
export interface ComputerCall {
  type: "rpc";
  id: string;
  method: string;
  params?: unknown;
}

export type ComputerAnswer =
  | { type: "rpc-response"; id: string; result: unknown }
  | { type: "rpc-response"; id: string; error: string };

/**
 * By these a command reaches the windows and keys of who has signed in to the device. A program that starts with the
 * machine lacks them, until a desktop program tells it.
 */
export const sessionVariables = [
  "DBUS_SESSION_BUS_ADDRESS",
  "DESKTOP_SESSION",
  "DISPLAY",
  "SSH_AUTH_SOCK",
  "WAYLAND_DISPLAY",
  "XAUTHORITY",
  "XDG_CURRENT_DESKTOP",
  "XDG_RUNTIME_DIR",
  "XDG_SESSION_TYPE",
] as const;

/** Takes a `PlayedAnswer`. */
export const setAnswerMethod = "dev.setAnswer";

/**
 * The program of a device asks a desktop program whether it has the `browserTabId`, or a window that shows the
 * `spaceId`. The answer is "tab", "space" or null.
 */
export const findBrowserMethod = "browser.find";

/**
 * What a computer tells without being asked. It tells the service, and the programs of the device, only of the watches
 * and shells that each has begun or attached; a new web socket begins with none.
 */
export type ComputerEvent =
  | { type: "watch-event"; watchId: string; event: ComputerFileChange }
  /** `at` counts all that the caller was told of the shell, for "terminal.taken". */
  | { type: "terminal.output"; sessionId: string; data: string; at: number }
  /** In place of output that was too much: as the answer to "terminal.attach". */
  | { type: "terminal.replay"; sessionId: string; data: string; at: number }
  | { type: "terminal.exit"; sessionId: string; exitCode: number }
  /** For who has named the apps that are to run. */
  | AppEvent;

/** Both paths are absolute. */
export interface ComputerFileChange {
  path: string;
  parentDirPath: string;
  type: "create" | "delete" | "modify";
}

// The web socket to the service.

/** The first message. */
export interface ComputerHello {
  type: "hello";
  /** A machine token, or the API token of the user whose device it is. */
  token: string;
  computerId: string;
  report: ComputerReport;
}

/** Goes into the computer's row as it is. */
export interface ComputerReport {
  /** What it can do, as JSON. */
  config: string;
  platform: string;
  os_username: string;
  workspace_path: string;
  current_daemon_version: string;
  /** Only of a device, whose desktop program has started this one. */
  current_app_version?: string;
  /** Only of a computer that looks after its desktop program: "open", "starting", "closed" or "crash-looping". */
  app_lifecycle_state?: string;
}

/**
 * With these codes the service ends the connection of a computer that it refuses: it does not know the token, as if it
 * were another service, or it has removed the computer.
 */
export const computerRefused = { token: 4401, computer: 4404 } as const;

export type ComputerToService =
  | ComputerHello
  /** After the welcome, when something in it has changed. */
  | { type: "report"; report: ComputerReport }
  | ComputerAnswer
  | ComputerEvent
  /** Of the device's desktop program, when that has changed. */
  | { type: "app-update"; state: AppUpdateReport }
  /** All tabs that are open in these sessions of the device's browsers. */
  | { type: "browser-tabs"; sessions: { id: string; tabIds: string[] }[] }
  /**
   * A piece of a file, in base64, before the answer to "fs.read" or "apps.page", which then has no `data`. The pieces
   * joined are the base64 of the whole.
   */
  | { type: "rpc-part"; id: string; data: string }
  /** Calls a `ServiceMethod`. */
  | ComputerCall;

export type ServiceToComputer =
  | { type: "welcome" }
  | ComputerCall
  | ComputerAnswer
  /** The receiver has passed on so many pieces in all. The computer is never more than `maxPiecesAhead` before that. */
  | { type: "rpc-taken"; id: string; count: number }
  /** Nobody waits for the answer any more: a command is ended, a file read no further. */
  | { type: "rpc-cancel"; id: string }
  /** After the welcome, and whenever its label or spaces change. */
  | ({ type: "metadata-update" } & Omit<ComputerMetadata, "workspacePath">);

/** A multiple of three, so that the pieces' base64 can be joined; of at most 256 KiB. */
export const pieceBytes = 262_143;

export const maxPiecesAhead = 8;

/**
 * The service ends the connection of a computer that says more at once. A command may write 1 MiB to each of its streams,
 * and JSON needs up to six signs for one.
 */
export const maxComputerMessageBytes = 32_000_000;

/** What a computer asks of the service. */
export interface ServiceMethods {
  /** An API token whose identity is the computer. Only for one that came with a machine token. */
  "computer.createApiToken": { params: Record<string, never>; result: { token: string } };
  /** Who would lose something if the computer restarted now: the reason, for a log. */
  "computer.findViewer": { params: Record<string, never>; result: { reason: string | null } };
  /** None of the computer's machine tokens holds any longer. */
  "computer.revokeMachineTokens": { params: Record<string, never>; result: { success: true } };
}

// The socket for the programs of the device.

export interface ComputerMetadata {
  computerId: string;
  computerLabel: string;
  workspacePath: string;
  spaces: { id: string; name: string; logoPath?: string }[];
}

export type ServerLinkPhase = "connecting" | "authenticated" | "disconnected" | "auth-failed";

export interface ServerLinkState {
  computerId?: string;
  hasMachineToken: boolean;
  /** The service can reach this computer now. */
  usable: boolean;
  /** "closed" while there is none and none is being opened. */
  socketPhase: "closed" | "connecting" | "open";
}

interface DeviceBrowserWindow {
  browserWindowId?: string;
  tabs: { browserTabId: string; url?: string }[];
}

/** What runs on this device right now. */
export interface CurrentDeviceSnapshot {
  sequence: number;
  generatedAt: number;
  terminals?: { id: string; name?: string; cwd?: string }[];
  desktops?: { sessionId: string; display?: string; username?: string; canClose?: boolean }[];
  browser?: { status: "available" | "unavailable"; windows: DeviceBrowserWindow[] };
  setup?: {
    displayAvailable: boolean;
    dependenciesInstalled: boolean;
    dependenciesInstallStartedAt: number | null;
    /** As in the computer's row. */
    autoLogin: string | null;
    osUsername: string;
  } | null;
}

/** What the agent tells its user on all their devices. */
export interface AgentNotification {
  userId: string;
  title: string;
  body: string;
  /** The conversation that it is about. */
  threadId: string;
  /** It comes without a sound. */
  isSilent?: boolean;
}

export type DeviceToProgram = ComputerCall | ComputerAnswer | { type: "ping" };

export type ProgramToDevice =
  | ComputerCall
  | ComputerAnswer
  | ComputerEvent
  | { type: "pong" | "server-auth-failed" | "credentials-cleared" }
  | ({ type: "notify:push" } & AgentNotification)
  | { type: "server-link-status"; computerId?: string; phase: ServerLinkPhase }
  | { type: "desktop-permissions-changed"; accessibility: boolean; screenRecording: boolean }
  | ({ type: "metadata-update"; protocolVersion: number } & ComputerMetadata)
  | ({ type: "current-device-state" } & CurrentDeviceSnapshot);

// The methods that every computer answers. Paths may begin with "~"; others that are not absolute begin in its home.

export interface ComputerEntry {
  name: string;
  isDir: boolean;
  size: number;
  mtimeMs: number;
  /** Older programs don't tell. */
  ctimeMs?: number;
}

/** A file or folder that a computer keeps for the service, out of the folders of its user. */
export interface KeptEntry {
  id: string;
  isDir: boolean;
  size: number;
}

/** Of a file or folder below the root, or of the root itself. No link leads out of that. */
export interface PathInFolder {
  rootPath: string;
  path: string;
}

/** What shall be copied. For a move it is refused at once where something would be left out. */
export interface CopiedPath extends PathInFolder {
  isMove?: boolean;
}

/** Where it lay or shall lie, below the folder that is named beside it. */
export interface KeptPath {
  id: string;
  path: string;
}

/** By these the service brings the program of a computer up to date. */
export interface UpdateMethods {
  "daemon.updateCheck": {
    params: Record<string, never>;
    result: { availableVersion: string | null };
  };
  "daemon.canRestartNow": {
    params: Record<string, never>;
    /** The reason is for the log. */
    result: { ok: boolean; reason?: string };
  };
  "daemon.updateApply": { params: Record<string, never>; result: { success: true } };
}

export interface ComputerMethods {
  /** The whole directory as a list, or with a `limit` a page, in the order of `compareFsEntries`. */
  "fs.list": {
    params: { dirPath: string; limit?: number; cursor?: string };
    result: ComputerEntry[] | { entries: ComputerEntry[]; hasMore: boolean; cursor: string | null };
  };
  /** The whole file, or `length` bytes from `offset` on. */
  "fs.read": {
    params: { filePath: string; offset?: number; length?: number };
    result: { data: string };
  };
  "fs.stat": {
    params: { filePath: string };
    result: {
      size: number;
      isFile: boolean;
      isDirectory: boolean;
      mtimeMs: number;
      /** Older programs tell neither of these. */
      ctimeMs?: number;
      isRunnable?: boolean;
    };
  };
  /** Where a path below a folder leads by way of any links, also when nothing lies there; null when that is outside. */
  "fs.follow": {
    params: { rootPath: string; path: string };
    result: { path: string | null };
  };
  /**
   * Replaces the file as a whole, and makes the folders that it lies in. With `replaces`, the `contentHash` of what its
   * caller knows, it leaves a file alone that has another content by now. Permissions stay; `isRunnable` is for a file
   * that is made anew, and `modifiedAt` for one that has a date of its own.
   */
  "fs.write": {
    params: {
      filePath: string;
      data: string;
      replaces?: string | null;
      isRunnable?: boolean;
      modifiedAt?: number;
    };
    result: { success: boolean };
  };
  /** The lines of the text files below a folder that hold the query, as `FolderSearch` finds them. */
  "fs.search": {
    params: { dirPath: string; query: string; limit: number };
    /** Whole as `FolderSearch` says, and if it took no longer than it may. */
    result: { lines: FoundLine[]; isWhole: boolean };
  };
  /**
   * Takes files and folders out of a folder, and keeps each under its id. What is gone already is left out, and what has
   * no longer the state that is named for it is refused.
   */
  "fs.keep": {
    params: { rootPath: string; entries: readonly (KeptPath & { state?: string })[] };
    result: { kept: KeptEntry[]; refused: [id: string, reason: string][] };
  };
  /** Puts what it keeps into a folder, where a name that is taken gets a number. What is not there is left out. */
  "fs.putBack": {
    params: { rootPath: string; entries: readonly KeptPath[] };
    result: { restored: [id: string, path: string][]; refused: [id: string, reason: string][] };
  };
  /** Deletes for good what it keeps. Answers those that are away, or can't be deleted now. */
  "fs.discard": { params: { ids: readonly string[] }; result: { left: string[] } };
  /** What it keeps of these. Those that are away may lie on a disk that is not plugged in. */
  "fs.findKept": {
    params: { ids: readonly string[] };
    result: { kept: KeptEntry[]; away: string[] };
  };
  /** Packs a file, or a folder with all below it, as `packTree` does. It comes in pieces, as a file that is read. */
  "fs.pack": { params: CopiedPath; result: Record<string, never> };
  /**
   * Takes the next piece of a packed tree, in base64, and makes it anew under its id. `number` counts the pieces; the
   * answer to the last one has the state that the tree had, and how many names the disk could not have.
   */
  "fs.unpack": {
    params: { id: string; to: PathInFolder; number: number; data: string; isLast: boolean };
    result: { state: string | null; renamedCount?: number };
  };
  /** Copies a file, or a folder with all below it, to where the copy is kept under its id. */
  "fs.copy": {
    params: { id: string; from: CopiedPath; to: PathInFolder };
    result: { state: string; renamedCount?: number };
  };
  /**
   * Puts what it keeps where nothing lies yet, with the folders above it but `within`, which has to be there. Answers the
   * state that it has, if the program is not too old for that.
   */
  "fs.place": {
    params: { id: string; to: PathInFolder; within?: string };
    result: { success: true; state?: string };
  };
  /** Makes an empty file or a folder where nothing lies yet. With `within`, as above, there may be the folder already. */
  "fs.create": {
    params: { to: PathInFolder; type: FsEntryType; within?: string };
    result: { success: true };
  };
  /** Moves to where nothing lies yet. Answers false where that takes a copy. */
  "fs.move": { params: { from: PathInFolder; to: PathInFolder }; result: { isMoved: boolean } };
  "fs.watchRoot": {
    params: { watchId: string; rootPath: string; excludes?: readonly string[] };
    result: { success: true };
  };
  "fs.unwatchRoot": { params: { watchId: string }; result: { success: true } };
  "process.exec": {
    params: { cmd: string; cwd?: string; timeout?: number; env?: Record<string, string> };
    result: { stdout: string; stderr: string; exitCode: number };
  };
  /** Attaches to the shell too. Only for one that runs with this id already there is `data`, as for "terminal.attach". */
  "terminal.spawn": {
    params: {
      sessionId?: string;
      cwd?: string;
      name?: string;
      shell?: string;
      /** The shell carries it out, and ends with it. */
      command?: string;
      env?: Record<string, string>;
    };
    result: {
      success: boolean;
      sessionId?: string;
      /** Tells the shell from another one that had its id before. */
      createdAt?: number;
      data?: string[];
      error?: string;
    };
  };
  /** `data` resets the emulator and draws the screen as it is now. */
  "terminal.attach": {
    params: { sessionId: string };
    result: { success: boolean; data?: string[]; error?: string };
  };
  /** From now on the caller hears only of the shell's end. */
  "terminal.detach": { params: { sessionId: string }; result: { success: boolean } };
  /** The caller has drawn all up to there. Who says so is never told much more than they can draw. */
  "terminal.taken": { params: { sessionId: string; at: number }; result: { success: boolean } };
  /** Whoever sends the same again marks it; then it counts once. */
  "terminal.input": {
    params: { sessionId: string; data: string } & InputMark;
    result: { success: boolean };
  };
  "terminal.resize": {
    params: { sessionId: string } & TerminalView;
    result: { success: boolean };
  };
  "terminal.kill": { params: { sessionId: string }; result: { success: boolean } };
  "terminal.list": {
    params: Record<string, never>;
    result: { id: string; name: string; cwd: string; createdAt: number }[];
  };
}
