/*
 * Runs the service against a model endpoint that the test controls, and follows one thread through
 * a kill and a refusal. Answers are queued on the endpoint ahead of the requests that use them,
 * and the requests it received show which model was asked and with what messages. The order
 * matters: the service is started with the endpoint's address before anyone signs in, and again
 * with the same settings after the kill.
 */
import { startModelEndpoint, textOf } from "../../helpers/model-endpoint.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import { button, emptyThread, send, transcript } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

journey(
  "the picked model answers, and goes on behind its last word when the service was killed",
  async ({ page, ownService, expect, onTestFinished }) => {
    const endpoint = await startModelEndpoint();
    onTestFinished(() => endpoint.close());
    const settings = { MODEL_URL: endpoint.url };
    await ownService.stop();
    await ownService.restart(settings);
    await signIn(page, { url: ownService.url });
    await emptyThread(page).waitFor();

    await page.locator("[data-model-switcher]", { hasText: "Auto" }).click();
    await page.getByRole("menuitemradio", { name: "large" }).click();
    const write = (path: string) => ({
      name: "fs",
      input: { action: "write", path, content: `This is ${path}.\n` },
    });
    // One turn takes both answers: the first asks for two file writes, the second follows their
    // results. The delay for each word leaves time to stop the service in the middle of the count.
    endpoint.answers.push(
      { thinking: "Two files first.", calls: [write("one.md"), write("two.md")] },
      { text: "Both are written, and I count: 1 2 3 4 5 6 7 8 9", wordMs: 100 },
    );
    await send(page, "Write two files and count");
    const reply = transcript(page);
    await reply.getByText("1 2 3").waitFor();
    await ownService.stop("SIGKILL");
    // Queued while the service is down, so that it is there when the restarted service asks to go
    // on.
    endpoint.answers.push({ text: "and that was it." });
    await ownService.restart(settings);
    await reply.getByText("and that was it.").waitFor();

    // One request for the file writes, one for the count and one to go on after the restart.
    expect(endpoint.requests.map(({ model }) => model)).toEqual(["large", "large", "large"]);
    // The last two messages are the reply as far as it had come, and the request to continue it.
    // The first must still stand in the transcript.
    const [said, ...asked] = endpoint.requests.at(-1)?.messages.slice(-2).map(textOf) ?? [];
    expect(asked).toEqual([expect.stringContaining("Go on")]);
    await reply.getByText(String(said).trim()).waitFor();
    await page.getByText("2 files edited").waitFor();

    endpoint.answers.push({ refusal: { status: 401, message: "This key is not known." } });
    await send(page, "And now?");
    await page.getByText("This key is not known. Start the service again").waitFor();
    // The new answer has to be queued before Retry sends the next request.
    endpoint.answers.push({ text: "Now I may." });
    await button(page, "Retry").click();
    await reply.getByText("Now I may.").waitFor();
  },
);
