import { z } from "zod";
import {
  type ClientToolInvocation,
  type ClientToolResult,
  type ToolChannelMessage,
  toolChannel,
} from "#shared/types/realtime.ts";
import type { Devices } from "../computers/devices.ts";
import type { TimerClock } from "../contract.ts";
import { Refusal } from "../refusal.ts";
import type { Spaces } from "../spaces/spaces.ts";

const answerTimeoutMs = 60_000;

const toolResponse = z.object({
  type: z.literal("response"),
  toolCallId: z.string(),
  response: z.looseObject({
    content: z.string(),
    isError: z.boolean(),
    links: z.array(z.looseObject({ url: z.string() })).optional(),
  }),
});

/** A page whose socket the service has accepted. */
export interface MuxPage {
  identity: string;
  spaceId: string;
  computerId?: string;
  /** Why it may reach no computer; null when it may. */
  obstacleToComputers(): Promise<string | null>;
  /** Resolves when the message has left, or the socket has ended. */
  send(channel: string, message: object): Promise<void>;
}

interface CallOptions {
  /** Whose page it has to be. */
  userId?: string;
  /** Ends the call on the page too. */
  signal?: AbortSignal;
}

/** Has the tools run that only a user's device has. */
export class ToolChannel {
  /** In the order in which they were accepted. */
  private readonly pages = new Set<MuxPage>();
  private readonly waiting = new Map<string, (result: ClientToolResult) => void>();

  constructor(
    private readonly spaces: Spaces,
    private readonly devices: Devices,
    private readonly clock: TimerClock,
  ) {}

  add(page: MuxPage) {
    this.pages.add(page);
  }

  remove(page: MuxPage) {
    this.pages.delete(page);
  }

  /** Any member can name a computer, and would catch its calls: only a page of who registered it gets them. */
  call(
    spaceId: string,
    computerId: string,
    request: ClientToolInvocation,
    { userId, signal }: CallOptions = {},
  ) {
    const page = this.pagesOf(spaceId, computerId).findLast(
      ({ identity }) => !userId || identity === userId,
    );
    return this.ask(page, request, signal);
  }

  /** Where the user sits, at a computer or (null) in a browser, if a page there is connected; else on whichever device has connected last. */
  callUser(
    { spaceId, userId, sitsAt }: { spaceId: string; userId: string; sitsAt?: unknown },
    request: ClientToolInvocation,
    signal?: AbortSignal,
  ) {
    const pages = this.pagesIn(spaceId).filter(({ identity }) => identity === userId);
    const page = pages.findLast(({ computerId = null }) => computerId === sitsAt);
    return this.ask(page ?? pages.at(-1), request, signal);
  }

  /** Who uses the newest page of a computer; undefined when nobody does, or not the one who is named. */
  userOf(spaceId: string, computerId: string, userId?: string): string | undefined {
    const users = this.pagesOf(spaceId, computerId).map(({ identity }) => identity);
    return userId ? users.find((identity) => identity === userId) : users.at(-1);
  }

  /** In whichever space. */
  isUsedBy(userId: string, computerId: string): boolean {
    const isOfUser = this.devices.isOf(userId, computerId);
    return (
      isOfUser &&
      [...this.pages].some((page) => page.identity === userId && page.computerId === computerId)
    );
  }

  hasPageOf(spaceId: string, userId: string): boolean {
    return this.pagesIn(spaceId).some(({ identity }) => identity === userId);
  }

  receive(page: MuxPage, message: unknown) {
    const { data } = toolResponse.safeParse(message);
    if (data) this.waiting.get(keyOf(page, data.toolCallId))?.(data.response);
  }

  private pagesOf(spaceId: string, computerId: string): MuxPage[] {
    return this.pagesIn(spaceId).filter((open) => {
      return open.computerId === computerId && this.devices.isOf(open.identity, computerId);
    });
  }

  private pagesIn(spaceId: string): MuxPage[] {
    return [...this.pages].filter((page) => {
      return page.spaceId === spaceId && this.spaces.hasMember(spaceId, page.identity);
    });
  }

  /** Every page would run the tool, so only one is asked. */
  private async ask(
    page: MuxPage | undefined,
    request: ClientToolInvocation,
    signal?: AbortSignal,
  ): Promise<ClientToolResult> {
    if (!page) throw new Refusal(409, "No page of this computer is connected.");
    const { toolCallId } = request;
    const key = keyOf(page, toolCallId);
    const tell = (message: ToolChannelMessage) => void page.send(toolChannel, message);
    const cancel = () => tell({ type: "cancel", toolCallId });
    signal?.addEventListener("abort", cancel);
    return new Promise<ClientToolResult>((resolve, reject) => {
      const giveUp = () => reject(new Refusal(504, "The computer did not answer."));
      const cancelTimer = this.clock.after(answerTimeoutMs, giveUp);
      this.waiting.set(key, (result) => {
        cancelTimer();
        resolve(result);
      });
      tell({ type: "exec", request });
    }).finally(() => {
      signal?.removeEventListener("abort", cancel);
      this.waiting.delete(key);
    });
  }
}

/** Not the socket: a page whose line dropped while the tool ran answers on its next one. */
function keyOf({ identity, spaceId, computerId }: MuxPage, toolCallId: string): string {
  return JSON.stringify([identity, spaceId, computerId, toolCallId]);
}
