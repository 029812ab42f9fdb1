import { expect, onTestFinished, test } from "vitest";
import { addAutomation } from "../automations/testing.ts";
import { TestThread } from "../conversation/testing.ts";
import { signIn } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

const dayMs = 86_400_000;

test("what was sent goes a week after its last message, and what was not goes with its space", async () => {
  const service = await startTestService({
    timers: "manual",
    env: { SERVICE_TOKEN_SECONDS: "9999999" },
  });
  onTestFinished(() => service.close());
  const anna = await signIn(service.url, "anna");
  const [gone, left] = [new TestThread(service, anna), new TestThread(service, anna)];
  const upload = async (fileName: string) => {
    const route = `POST /spaces/${anna.spaceId}/thread-files/upload-base64`;
    service.clock.advance(1);
    return (await ask(service.url, route, { fileName, base64: "" }, anna.token)).body;
  };
  const pass = (days: number) => {
    service.clock.time += days * dayMs;
    // The next look at what is over.
    service.clock.advance(3_600_000);
  };
  const stored = () =>
    service.select("SELECT path FROM thread_files").map(({ path }) => String(path).split("-")[1]);
  const [picture, sent, shared, waiting, prompted] = [
    await upload("picture"),
    await upload("sent"),
    await upload('"shared"'),
    await upload("waiting"),
    await upload("prompted"),
  ];
  await upload("draft");
  await gone.finish(gone.post("[mock:text-only,50]", { files: [sent, shared, prompted] }));
  // Its next run sends the file again.
  await addAutomation(left, "Look", { enabled: 0 }, { files: [prompted] });
  await left.finish(left.post("[mock:text-only,50]", { files: [shared] }));
  await gone.play({ tool: "browser", input: {}, result: { files: [picture] } });
  await gone.post("[mock:text-only,9000]");
  // It may have gone back into its box.
  const userMessageId = crypto.randomUUID();
  await gone.post("later", { files: [waiting], userMessageId }, "application/json");
  await anna.upload([{ table: "messages", op: "DELETE", id: userMessageId }]);

  const { id, ...data } = gone.row ?? {};
  const deletion = { table: "threads", op: "DELETE", id: gone.id } as const;
  await anna.upload([deletion]);
  pass(6);
  await anna.upload([{ table: "threads", op: "PUT", id: gone.id, data }]);
  pass(2);
  expect(stored()).toEqual(["picture", "sent", '"shared"', "waiting", "prompted", "draft"]);
  await anna.upload([deletion]);
  pass(8);
  await expect.poll(stored).toEqual(['"shared"', "waiting", "prompted", "draft"]);

  await ask(service.url, `DELETE /spaces/${anna.spaceId}`, null, anna.token);
  pass(8);
  await expect.poll(stored).toEqual([]);
});
