import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { emptyThread, play, transcript } from "../../helpers/page/thread-pane.ts";
import { openAddresses, webPage } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

journey("each link opens where it belongs", async ({ desktop, expect, onTestFinished }) => {
  const site = createServer((_, response) => {
    response.setHeader("Content-Type", "text/html");
    response.end(`<a href="mailto:b@example.org">write</a> <a href="file:///etc/hosts">steal</a>
      <a href="meet:b">meet</a>`);
  });
  onTestFinished(() => void site.close());
  await once(site.listen(0, "127.0.0.1"), "listening");
  const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;

  await desktop.storeAccount();
  const page = await desktop.start();
  await emptyThread(page).waitFor();
  const links = `[file](file:///etc/passwd) [mail](mailto:a@example.org) [call](meet:a) [web](${url})`;
  await play(page, { text: links });
  // The message has the same ones as the reply.
  const link = (name: string) => transcript(page).getByRole("link", { name }).nth(1);
  for (const name of ["file", "mail", "call"]) await link(name).click();
  expect(await desktop.answerAbovePage("Open")).toBe("This link opens another program:\nmeet:a");
  await link("web").click();
  await expect.poll(() => openAddresses(page)).toEqual([url]);

  const tab = await webPage(page, url);
  for (const name of ["steal", "write"]) await tab.getByText(name).click();
  const opened = ["mailto:a@example.org", "meet:a", "mailto:b@example.org"];
  await expect.poll(() => desktop.openedOutside).toEqual(opened);
  await tab.getByText("meet").click();
  const question = `${new URL(url).host} wants to open another program:\nmeet:b`;
  expect(await desktop.answerAbovePage("Cancel")).toBe(question);
  await tab.getByText("write").click();
  await expect.poll(() => desktop.openedOutside).toEqual([...opened, "mailto:b@example.org"]);
  expect(tab.url()).toBe(url);
});
