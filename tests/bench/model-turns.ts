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
  const endpoint = await startModelEndpoint();
  const service = await startTestService({ env: { MODEL_URL: endpoint.url } });
  try {
    return [
      await measureWords(endpoint, service),
      ...(await measureLongThreads(endpoint, service)),
      await measureTurnsAtOnce(endpoint, service),
    ];
  } finally {
    await service.close();
    endpoint.close();
  }
}

/** From the moment that a word is there until a client has it. What follows is the same for both. */
async function measureWords(endpoint: ModelEndpoint, service: Service): Promise<Figure> {
  const thread = new TestThread(service, await signIn(service.url, "reader"));
  const sent = new Map<string, number>();
  const wayOfWords = async (text: string) => {
    const line = await thread.post(text);
    const ways: number[] = [];
    await line.read(({ events }) => {
      const { event, data } = events.at(-1) ?? {};
      const at = event === "text" && sent.get(String(data?.content).trim());
      if (at) ways.push(performance.now() - at);
      return false;
    });
    return median(ways);
  };
  const { addText } = Reply.prototype;
  Reply.prototype.addText = function (segment, content) {
    sent.set(content.trim(), performance.now());
    return addText.call(this, segment, content);
  };
  const text = Array.from({ length: wordCount }, (_, place) => `s${place}`).join(" ");
  // The pauses of a script are a tenth as long here.
  const ms = 10 * wordCount * wordMs;
  const scripted = await wayOfWords(`/play ${JSON.stringify([{ text, ms }])}`);
  Reply.prototype.addText = addText;
  endpoint.answers.push({ text: stampedWords(sent), wordMs });
  const asked = await wayOfWords("Count");
  return {
    name: "What a model's word needs beyond a script's",
    value: asked - scripted,
    // A fifth of the frame in which both are drawn.
    limit: 3.3,
    unit: " ms",
  };
}

function* stampedWords(sent: Map<string, number>) {
  for (let place = 0; place < wordCount; place++) {
    sent.set(`m${place}`, performance.now());
    yield `m${place} `;
  }
}

type Service = Awaited<ReturnType<typeof startTestService>>;

async function measureLongThreads(endpoint: ModelEndpoint, service: Service): Promise<Figure[]> {
  const user = await signIn(service.url, "writer");
  const threads = [50, 5_000].map((turns) => {
    return {
      turns,
      thread: new TestThread(service, user),
      waits: [] as number[],
      sizes: [] as number[],
    };
  });
  const ask = async (thread: TestThread, text: string) => {
    endpoint.answers.push({ text: "Hello." });
    const startedAt = performance.now();
    const isAsked = endpoint.nextRequest();
    const line = await thread.post(text);
    const wait = (await isAsked) - startedAt;
    await line.read();
    return { wait, size: JSON.stringify(endpoint.requests.at(-1)).length };
  };
  for (const { turns, thread } of threads) {
    await (await thread.post(`[mock:history,${turns}]`)).read();
    // The first one has the earlier turns summed up.
    endpoint.answers.push({ text: "They have counted." });
    await ask(thread, "Hello");
  }
  for (let round = 0; round < rounds; round++) {
    for (const { thread, waits, sizes } of threads) {
      const { wait, size } = await ask(thread, `Question ${round}`);
      waits.push(wait);
      sizes.push(size);
    }
  }
  const [short, long] = threads.map(({ waits, sizes }) => [median(waits), median(sizes)]);
  return ["Wait for a request", "Length of a request"].map((name, index) => ({
    name: `${name} among 10,000 messages to 100`,
    value: Number(long?.[index]) / Number(short?.[index]),
    limit: 1.2,
  }));
}

async function measureTurnsAtOnce(endpoint: ModelEndpoint, service: Service): Promise<Figure> {
  const user = await signIn(service.url, "talker");
  const text = Array.from({ length: 200 }, (_, place) => `w${place}`).join(" ");
  const answer = async () => {
    endpoint.answers.push({ text, wordMs: 10 });
    const startedAt = performance.now();
    await (await new TestThread(service, user).post("Talk")).read();
    return performance.now() - startedAt;
  };
  const alone = median([await answer(), await answer(), await answer()]);
  const atOnce = median(await Promise.all([answer(), answer(), answer()]));
  return { name: "One of three turns at once to one alone", value: atOnce / alone, limit: 1.2 };
}
