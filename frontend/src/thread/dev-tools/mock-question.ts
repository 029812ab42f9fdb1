/*
 * Places a fake tool call that awaits an action into the thread's operations, together with the
 * function that takes its answer. An answer withdraws the question and starts a timer that asks it
 * again, so the cycle runs ask, answer, pause, ask until the returned stop function is called. The
 * same call object is reused in every round and serves as the mark of ownership.
 */
import { action } from "mobx";
import type { ToolCallSegment } from "#shared/runtime/conversation/thread/records/segments.ts";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import type { JsonRecord, RequiredActionButton } from "#shared/types/chat.ts";

interface Question {
  idPrefix: string;
  name: string;
  input: JsonRecord;
  title: string;
  description: string;
  approveLabel: string;
  /** From an answer until it is asked again. */
  intervalMs: number;
}

/** Asks a made-up question again and again, which neither the service nor the database hears of. Answers its stop. */
export function mockQuestion({ operations }: Thread, question: Question): () => void {
  const { idPrefix, name, input, title, description, approveLabel, intervalMs } = question;
  // Made once per run, so each repeat carries the same id, while a later run normally gets another
  // from the clock.
  const id = `${idPrefix}${Date.now()}`;
  const elements = [button("reject", "Skip"), button("approve", approveLabel)];
  const requiredAction = { toolCallId: id, toolName: name, title, description, elements };
  const call: ToolCallSegment = {
    type: "tool_call",
    id,
    name,
    input,
    status: "awaiting_action",
    meta: { requiredAction },
  };
  let timer: ReturnType<typeof setTimeout> | undefined;

  const withdraw = action(() => {
    clearTimeout(timer);
    // Clears the slot only if it still holds this run's call, so stopping one mock doesn't remove
    // a question that another has put there since.
    if (operations.mockQuestion?.call === call) operations.mockQuestion = null;
  });
  const ask = action(() => {
    operations.mockQuestion = { call, answer };
  });
  function answer(decision: string) {
    // Only "approve" counts as success; another decision, such as "reject" from the Skip button,
    // is logged as an error.
    const result = decision === "approve" ? "success" : "error";
    console.info(`[mock ${name}] ${result}; asking again in ${intervalMs}ms.`);
    // Withdrawing also clears a pending timer, so at most one repeat is scheduled when the next
    // line sets a new one.
    withdraw();
    timer = setTimeout(ask, intervalMs);
  }

  ask();
  console.info(`[mock ${name}] running. Approve/Skip will flash result then loop.`);
  return () => {
    withdraw();
    console.info(`[mock ${name}] stopped.`);
  };
}

function button(decision: string, label: string): RequiredActionButton {
  const variant = decision === "approve" ? "primary" : "secondary";
  return { type: "button", id: decision, label, input: { decision }, variant };
}
