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
  const links = `[file](file:///etc/passwd) [call](meet:a) [mail](mailto:a@example.org) [web](${url})`;
  await play(page, { text: links });
  // The message has the same ones as the reply.
  for (const name of ["file", "call", "mail", "web"])
    await transcript(page).getByRole("link", { name }).nth(1).click();
  await expect.poll(() => openAddresses(page)).toEqual([url]);

  const tab = await webPage(page, url);
  // Without a display nobody can be asked whether another program may start.
  for (const name of ["steal", "meet", "write"]) await tab.getByText(name).click();
  const mails = ["mailto:a@example.org", "mailto:b@example.org"];
  await expect.poll(() => desktop.openedOutside).toEqual(mails);
  expect(tab.url()).toBe(url);
});
