/**
 * By these texts programs tell failures apart: by the `error` of an answer, and by the reasons for what was `refused`.
 * Each is compared as a whole, is never translated, and stays as it is, since pages, services and computers of other
 * versions know it too. What people read instead is in `codeText`.
 */

/** The computer that has the files. It may come back. */
export const computerOffline = "computer_offline";

/** A missing file can be written, one in a container of others can't. */
export const fileNotFound = "file_not_found";
export const containerNotFound = "container_not_found";
export const directoryNotFound = "directory_not_found";

/** The text to replace is no longer there. Clients look at the file again. */
export const fileChanged = "file_changed";

/** Why a file or folder can't have the path that it should get. */
export const nameTakenText = "An item with that name already exists";
export const nameRefusedText =
  'This disk takes no such name. Many take none with : ? * " < > | in it, or with a dot at its end.';

/** Why nothing can be put there. Clients take it for a folder that has gone meanwhile. */
export const folderIsGoneText = "This folder is no longer there.";

/** Its desktop is still starting. */
export const liveSessionNotReady = "Live session is not ready to open yet";

export const noBrowserRuns = "No browser runs on this computer.";

/** The program of this device can't be reached, or has not answered in time. */
export const daemonAway = "Tovane background service is not connected";
export const daemonLate = "daemon_late";
