import { z } from "zod";
import {
  type ClientToolInvocation,
  type ClientToolResult,
  TOOL_CHANNEL,
  type ToolChannelMessage,
} from "#shared/types/realtime.ts";
import type { TimerClock } from "../contract.ts";
import { Refusal } from "../refusal.ts";
import type { Spaces } from "../spaces/spaces.ts";

const answerTimeoutMs = 60_000;

const toolResponse = z.object({
  type: z.literal("response"),
  toolCallId: z.string(),
  response: z.looseObject({ content: z.string(), isError: z.boolean() }),
});

/** A page whose socket the service has accepted. */
export interface MuxPage {
  identity: string;
  spaceId: string;
  computerId?: string;
  /** Resolves when the message has left, or the socket has ended. */
  send(channel: string, message: object): Promise<void>;
}

/** Has the tools run that only a user's device has. */
export class ToolChannel {
  /** In the order in which they were accepted. */
  private readonly pages = new Set<MuxPage>();
  /** Who was the first to name each computer. Any member can read its id, and could catch its calls. */
  private readonly owners = new Map<string, string>();
  private readonly waiting = new Map<string, (result: ClientToolResult) => void>();

  constructor(
    private readonly spaces: Spaces,
    private readonly clock: TimerClock,
  ) {}

  add(page: MuxPage) {
    const computer = computerOf(page);
    if (!this.owners.has(computer)) this.owners.set(computer, page.identity);
    this.pages.add(page);
  }

  remove(page: MuxPage) {
    this.pages.delete(page);
  }

  call(spaceId: string, computerId: string, request: ClientToolInvocation) {
    const owner = this.owners.get(computerOf({ spaceId, computerId }));
    const page = this.pagesOf(spaceId, owner).findLast((open) => open.computerId === computerId);
    return this.ask(page, request);
  }

  /** On whichever of the user's devices has connected last. */
  callUser(spaceId: string, userId: string, request: ClientToolInvocation) {
    return this.ask(this.pagesOf(spaceId, userId).at(-1), request);
  }

  receive(page: MuxPage, message: unknown) {
    const { data } = toolResponse.safeParse(message);
    if (data) this.waiting.get(keyOf(page, data.toolCallId))?.(data.response);
  }

  private pagesOf(spaceId: string, identity: string | undefined): MuxPage[] {
    if (!identity || !this.spaces.hasMember(spaceId, identity)) return [];
    return [...this.pages].filter((page) => page.spaceId === spaceId && page.identity === identity);
  }

  /** Every page would run the tool, so only one is asked. */
  private async ask(
    page: MuxPage | undefined,
    request: ClientToolInvocation,
  ): Promise<ClientToolResult> {
    if (!page) throw new Refusal(409, "No page of this computer is connected.");
    const key = keyOf(page, request.toolCallId);
    return new Promise<ClientToolResult>((resolve, reject) => {
      const giveUp = () => reject(new Refusal(504, "The computer did not answer."));
      const cancelTimer = this.clock.after(answerTimeoutMs, giveUp);
      this.waiting.set(key, (result) => {
        cancelTimer();
        resolve(result);
      });
      void page.send(TOOL_CHANNEL, { type: "exec", request } satisfies ToolChannelMessage);
    }).finally(() => this.waiting.delete(key));
  }
}

function computerOf({ spaceId, computerId }: Pick<MuxPage, "spaceId" | "computerId">): string {
  return JSON.stringify([spaceId, computerId]);
}

/** Not the socket: a page whose line dropped while the tool ran answers on its next one. */
function keyOf({ identity, spaceId, computerId }: MuxPage, toolCallId: string): string {
  return JSON.stringify([identity, spaceId, computerId, toolCallId]);
}
