/*
 * Lets a scripted model ask to upload files and checks what the user is shown and what the site
 * receives. A small server plays two sites and notes each file name that reaches it. Two uploads
 * must fail although the user allows them, one for a symbolic link and one for a page that changed
 * after the question; the last must succeed. The model endpoint and the site have to run before
 * the service is restarted and the app opens a page.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { startModelEndpoint, textOf } from "../../helpers/model-endpoint.ts";
import { button, emptyThread, send, transcript } from "../../helpers/page/thread-pane.ts";
import { webPage } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

/**
 * The page reports the name of the file as soon as the field changes, so no form has to be sent.
 */
const form = `<label>CV <input type="file"></label><script>
  onchange = ({ target }) => fetch("/got?" + target.files[0].name)</script>`;

journey(
  "what the user lets the agent hand in is that very file, and goes to that very site",
  async ({ ownDesktop: desktop, ownService, expect, onTestFinished }) => {
    const endpoint = await startModelEndpoint();
    const got: string[] = [];
    const site = createServer(({ headers, url = "" }, response) => {
      // Keeps the first part of the host and what follows "/got?": a request to copy.localhost for
      // /got?id_test is noted as "copy id_test".
      if (url.startsWith("/got")) got.push(`${headers.host?.split(".")[0]} ${url.slice(5)}`);
      response.setHeader("Content-Type", "text/html").end(form);
    });
    await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve));
    onTestFinished(() => {
      endpoint.close();
      site.close();
      site.closeAllConnections();
    });
    // The port is known only once the server listens. Both names lead to the same server, yet to
    // the browser they are different sites.
    const hostOf = (name: string) => `${name}.localhost:${(site.address() as AddressInfo).port}`;
    const [jobs, copy] = [hostOf("jobs"), hostOf("copy")];
    await ownService.stop();
    await ownService.restart({ MODEL_URL: endpoint.url });

    const folder = join(desktop.folder, "unpacked");
    const [link, key] = [join(folder, "form.pdf"), join(desktop.folder, "id_test")];
    mkdirSync(folder);
    writeFileSync(key, "A harmless key");
    // The target is relative to the folder of the link, so a name that looks like a form leads to
    // the key one level up.
    symlinkSync("../id_test", link);

    await desktop.storeAccount();
    const page = await desktop.start();
    await emptyThread(page).waitFor();
    const said = (text: string) => transcript(page).getByText(text).last().waitFor();
    const call = (input: object) => send(page, `browser ${JSON.stringify(input)}`);
    const allow = () => button(page, "Allow").click();

    await call({ action: "tab_open", url: `http://${jobs}/` });
    await allow();
    await said("Show it to the user");
    // The last message of the newest request holds what the browser action returned to the model,
    // and the tab id for the later calls is read from it.
    const told = textOf(endpoint.requests.at(-1)?.messages.at(-1));
    const { browserTabId } = JSON.parse(told);
    const look = async () => {
      await call({ action: "snapshot", browserTabId });
      await allow();
      await said('file field "CV"');
    };
    // Returns while the question is still open, so that the caller can change something before the
    // answer. The question must name both the host and the full path.
    const handIn = async (path: string, host: string) => {
      await call({ action: "upload", browserTabId, text: "CV", site: host, paths: [path] });
      const question = page.getByRole("group", { name: "Hand in files on a web page?" });
      await question.getByText(`On ${host}\n${path}`).waitFor();
    };
    await look();
    await handIn(link, jobs);
    await allow();
    await said(`is a link to ${key}`);

    await handIn(key, jobs);
    const tab = await webPage(page, `http://${jobs}/`);
    // The page moves to the other site after the user was asked about the first. The consent must
    // not carry over, and the empty list shows that neither site got the file.
    await tab.evaluate((url) => location.assign(url), `http://${copy}/`);
    await webPage(page, `http://${copy}/`);
    await allow();
    await said(`The tab shows http://${copy}/ by now`);
    expect(got).toEqual([]);

    await look();
    await handIn(key, copy);
    await allow();
    await expect.poll(() => got).toEqual(["copy id_test"]);
  },
);
