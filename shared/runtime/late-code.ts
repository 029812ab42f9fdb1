/** What nobody needs before the first press. A page fetches it when its start is over, or with that press. */

export { DictatedTexts } from "./conversation/dictation/dictated-texts.ts";
export { deleteThreads } from "./conversation/thread/list/delete-threads.ts";
export { recoverOutbox } from "./conversation/thread/send/recover-outbox.ts";
export { SendPipeline } from "./conversation/thread/send/send-pipeline.ts";
export { openDriveFile, resolveOpenRoute } from "./workspace/panes/navigation/open-routes.ts";
