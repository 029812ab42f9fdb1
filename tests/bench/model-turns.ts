/*
 * Measures the service's own share in a model's turn, as differences and ratios so that the speed
 * of the machine largely cancels out. The service is started twice on one database file: first to
 * play a script and fill two threads, then with its model address set to an endpoint run by this
 * process. The second run relies on the first for the time of the played words and for the thread
 * ids. Answers are queued at the endpoint before the message that will use them is posted.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { TestThread } from "#platform/service/conversation/testing.ts";
import { Reply } from "#platform/service/conversation/turns/reply.ts";
import { signIn } from "#platform/service/sync/testing.ts";
import { startTestService } from "#platform/service/testing.ts";
import { type ModelEndpoint, startModelEndpoint } from "../helpers/model-endpoint.ts";
import type { Figure } from "./bench.ts";
import { median } from "./meters/median.ts";

const wordCount = 60;
const wordMs = 50;
const rounds = 40;

/** What a model adds to the way of its words, and whether long threads and other turns slow it. */
export async function measureModelTurns(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), "model-turns-"));
  const file = join(folder, "service.db");
  const endpoint = await startModelEndpoint();
  try {
    const played = await withService({ file }, async (service) => ({
      wordMs: await measurePlayedWords(service),
      threads: await playHistories(service),
    }));
    // The `await` keeps the endpoint and the folder alive until the work is done; without it
    // `finally` would remove them at once. The entries of the array are awaited one after another,
    // so no measurement disturbs the next.
    return await withService({ file, env: { MODEL_URL: endpoint.url } }, async (service) => [
      {
        name: "What a model's word needs beyond a script's",
        value: (await measureWords(endpoint, service)) - played.wordMs,
        // A fifth of the frame in which both are drawn.
        limit: 3.3,
        unit: " ms",
      },
      ...(await measureLongThreads(endpoint, service, played.threads)),
      await measureTurnsAtOnce(endpoint, service),
    ]);
  } finally {
    endpoint.close();
    rmSync(folder, { recursive: true });
  }
}

async function withService<Result>(
  options: Parameters<typeof startTestService>[0],
  work: (service: Service) => Promise<Result>,
): Promise<Result> {
  // As most services run: it asks of each connection whose it is.
  const env = { SERVICE_PEOPLE: "owner", ...options?.env };
  // The caller's variables are spread last and win over the default. `env` in turn replaces the
  // one within `options`.
  const service = await startTestService({ ...options, env });
  try {
    return await work(service);
  } finally {
    await service.close();
  }
}

function measurePlayedWords(service: Service): Promise<number> {
  // Each word is different because it is the key under which its time is kept.
  const text = Array.from({ length: wordCount }, (_, place) => `s${place}`).join(" ");
  // The pauses of a script are a tenth as long here.
  const ms = 10 * wordCount * wordMs;
  const sent = new Map<string, number>();
  // The method is replaced on the prototype, so it also takes effect for replies that the service
  // creates itself. The time is noted before the real method runs, so its work counts as part of
  // the way.
  const { addText } = Reply.prototype;
  Reply.prototype.addText = function (segment, content) {
    sent.set(content.trim(), performance.now());
    return addText.call(this, segment, content);
  };
  // Restored on failure too, or later measurements would run through the stamp.
  return wayOfWords(service, `/play ${JSON.stringify([{ text, ms }])}`, sent).finally(() => {
    Reply.prototype.addText = addText;
  });
}

function measureWords(endpoint: ModelEndpoint, service: Service): Promise<number> {
  const sent = new Map<string, number>();
  endpoint.answers.push({ text: stampedWords(sent), wordMs });
  return wayOfWords(service, "Count", sent);
}

/** From the moment that a word is there until a client has it. What follows is the same for both. */
async function wayOfWords(service: Service, text: string, sent: Map<string, number>) {
  const thread = new TestThread(service, await signIn(service.url, "reader"));
  const line = await thread.post(text);
  const ways: number[] = [];
  await line.read(({ events }) => {
    const { event, data } = events.at(-1) ?? {};
    // Words are matched by their trimmed content. Other events, and a text that joins several
    // words, find no time and are left out.
    const at = event === "text" && sent.get(String(data?.content).trim());
    if (at) ways.push(performance.now() - at);
    return false;
  });
  return median(ways);
}

/**
 * Being a generator, it notes a word's time only when the endpoint asks for that word, not when
 * the answer is queued.
 */
function* stampedWords(sent: Map<string, number>) {
  for (let place = 0; place < wordCount; place++) {
    sent.set(`m${place}`, performance.now());
    yield `m${place} `;
  }
}

type Service = Awaited<ReturnType<typeof startTestService>>;

/** Answers the ids of a short and a long thread. */
async function playHistories(service: Service): Promise<string[]> {
  const user = await signIn(service.url, "writer");
  const ids: string[] = [];
  // 50 turns are 100 messages and 5,000 are 10,000, the numbers in the figures' names. The short
  // thread must stay first, as the results are later taken apart in this order.
  for (const turns of [50, 5_000]) {
    const thread = new TestThread(service, user);
    await (await thread.post(`[mock:history,${turns}]`)).read();
    ids.push(thread.id);
  }
  return ids;
}

async function measureLongThreads(endpoint: ModelEndpoint, service: Service, ids: string[]) {
  const user = await signIn(service.url, "writer");
  const threads = ids.map((id) => {
    return {
      thread: new TestThread(service, user, id),
      waits: [] as number[],
      sizes: [] as number[],
    };
  });
  const ask = async (thread: TestThread, text: string) => {
    endpoint.answers.push({ text: "Hello." });
    const startedAt = performance.now();
    // Listening starts before the post, as the request may reach the endpoint before `post`
    // returns. The promise gives the time of the request, from which the start is subtracted.
    const isAsked = endpoint.nextRequest();
    const line = await thread.post(text);
    const wait = (await isAsked) - startedAt;
    // The reply is read to its end so that one turn is over before the next begins.
    await line.read();
    return { wait, size: JSON.stringify(endpoint.requests.at(-1)).length };
  };
  // A round that is not measured. Its extra answer is queued ahead of the one from `ask`, because
  // the summary is requested before the reply.
  for (const { thread } of threads) {
    // The first one has the earlier turns summed up.
    endpoint.answers.push({ text: "They have counted." });
    await ask(thread, "Hello");
  }
  for (let round = 0; round < rounds; round++) {
    // Short and long take turns within a round, so a slow spell of the machine falls on both.
    for (const { thread, waits, sizes } of threads) {
      const { wait, size } = await ask(thread, `Question ${round}`);
      waits.push(wait);
      sizes.push(size);
    }
  }
  const [short, long] = threads.map(({ waits, sizes }) => [median(waits), median(sizes)]);
  // The names stand in the order of the medians above: waits first, then sizes. A wait of 12 ms
  // against 10 ms gives 1.2, which is just the limit.
  return ["Wait for a request", "Length of a request"].map(
    (name, index): Figure => ({
      name: `${name} among 10,000 messages to 100`,
      value: Number(long?.[index]) / Number(short?.[index]),
      limit: 1.2,
    }),
  );
}

async function measureTurnsAtOnce(endpoint: ModelEndpoint, service: Service): Promise<Figure> {
  const user = await signIn(service.url, "talker");
  const text = Array.from({ length: 200 }, (_, place) => `w${place}`).join(" ");
  const answer = async () => {
    // 200 words at 10 ms take about two seconds. All answers are alike, so it does not matter
    // which turn takes which when three run together.
    endpoint.answers.push({ text, wordMs: 10 });
    const startedAt = performance.now();
    await (await new TestThread(service, user).post("Talk")).read();
    return performance.now() - startedAt;
  };
  // The awaits within the array run one after another, so each of these turns has the service to
  // itself. Below, all three are started before any is awaited.
  const alone = median([await answer(), await answer(), await answer()]);
  const atOnce = median(await Promise.all([answer(), answer(), answer()]));
  return { name: "One of three turns at once to one alone", value: atOnce / alone, limit: 1.2 };
}
