export { recoverOutbox } from "./recover-outbox.ts";
export { SendPipeline } from "./send-pipeline.ts";
