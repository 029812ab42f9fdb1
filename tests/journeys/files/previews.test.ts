/*
 * Shows files of a space's drive as cards in a message and checks what the documents in them may
 * do: load, read, open, keep and take the focus. The journeys write the files to the drive's
 * folder first, then have a mocked reply name them, and look through two nested frames to reach
 * the document itself. Two journeys near the end skip the service's cards and put the injected
 * bridge script straight into a frame, to listen to the messages it posts. Many checks are that
 * something does not happen, so they first wait for a sign that it had its chance.
 */
import { writeFileSync } from "node:fs";
import type { Page } from "playwright-core";
import { toneWav } from "#platform/service/samples/media.ts";
import { ask } from "#platform/service/test-requests.ts";
import { injectFileHostBridge } from "#shared/file-host-bridge/file-host-bridge.ts";
import type { TestAccount } from "../../helpers/page/sign-in.ts";
import {
  editorOf,
  messageBox,
  openMainThread,
  play,
  send,
  textIn,
  transcript,
} from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

/** Has a reply show these documents on cards. */
async function openCards(page: Page, documents: Record<string, string>) {
  await showCards(page, await openMainThread(page), documents);
}

async function showCards(
  page: Page,
  { url, spaceId }: TestAccount,
  documents: Record<string, string | Uint8Array>,
): Promise<string> {
  // The listing can hold the drives of several spaces, so the one of this account is picked by its
  // space.
  const { body: drive } = await ask(url, "GET /dev/drive");
  const files = drive.find((one: { spaceId: string }) => one.spaceId === spaceId);
  // The files have to be on the disk before the reply names them. An existing file of the same
  // name is overwritten, which the sound journey relies on.
  for (const [name, html] of Object.entries(documents)) {
    writeFileSync(`${files.folder}/${name}`, html);
  }
  const cards = Object.keys(documents).map(
    (name) => `![${name}](tovane://file/${files.containerId}/${name})`,
  );
  // The blank line between the images makes each a paragraph of its own.
  await play(page, { text: cards.join("\n\n"), ms: 0 });
  return files.folder;
}

const card = (page: Page, name: string) => page.getByTitle(`Preview: ${name}`);
/** Between it and the program lies a page that keeps it where it is. */
const documentOn = (page: Page, name: string) =>
  card(page, name).contentFrame().locator("iframe").contentFrame();

journey("documents in a message show whole, and as slides", async ({ context, page, expect }) => {
  // Answers for an address where no server needs to run, so the link can really be followed.
  await context.route("http://localhost:9/*", (route) => route.fulfill({ body: "elsewhere" }));
  await openCards(page, {
    "fixed.html": `<p style="position: fixed; inset: 0">All of it is fixed</p>`,
    "deck.html": `<style>section { width: 1280px; height: 720px; break-after: page }
      section:last-child { break-after: auto }</style><section>one</section><section>two</section>`,
    "note.html": `<h1>Note</h1><p><a href="http://localhost:9/there">There</a></p>`,
  });
  const note = documentOn(page, "note.html");
  const link = note.getByRole("link");
  await link.waitFor();
  // The height of the document that its frame doesn't show. A document 300 pixels high in a frame
  // of 200 gives 100, and 0 means that it shows whole.
  const hidden = () => note.locator(":root").evaluate((root) => root.scrollHeight - innerHeight);
  await expect.poll(hidden).toBe(0);
  // The wait for the new page is set up together with the click, so the page can't open unnoticed
  // in between.
  const [opened] = await Promise.all([context.waitForEvent("page"), link.click()]);
  expect(opened.url()).toBe("http://localhost:9/there");

  // Finds the slide whose top lies within a pixel of the top of the card's stage. With the stage
  // at 100 and the slides at -300 and 100 it gives 1. A box that is missing becomes NaN, which
  // fails the comparison, so the result is -1 and the poll goes on.
  const shownSlide = async () => {
    const stage = await card(page, "deck.html").locator("..").boundingBox();
    const slides = documentOn(page, "deck.html").locator("section");
    const boxes = await Promise.all((await slides.all()).map((slide) => slide.boundingBox()));
    return boxes.findIndex((box) => Math.abs(Number(box?.y) - Number(stage?.y)) < 1);
  };
  await page.getByText("1 / 2", { exact: true }).waitFor();
  await expect.poll(shownSlide).toBe(0);
  await page.getByRole("button", { name: "Next page" }).click();
  await expect.poll(shownSlide).toBe(1);
  // The click puts the focus inside the document, so the arrow key is pressed there and still has
  // to turn the slide outside it.
  await documentOn(page, "deck.html").getByText("two").click();
  await page.keyboard.press("ArrowLeft");
  await expect.poll(shownSlide).toBe(0);

  // Playwright clicks only what is visible and has a size, so this also proves that a document
  // with nothing but fixed content gets some height.
  await card(page, "fixed.html").scrollIntoViewIfNeeded();
  await documentOn(page, "fixed.html").getByText("All of it is fixed").click();
});

journey(
  "a document in a message shows the files beside it, and reads none before the user allows that",
  async ({ context, page, expect }) => {
    const stranger = "https://stranger.test";
    // Collects the path of each request to the foreign host. What a document manages to read would
    // show up here as part of a path.
    const told: string[] = [];
    await context.route(`${stranger}/**`, (route) => {
      told.push(new URL(route.request().url()).pathname);
      return route.fulfill({ body: "" });
    });
    // The order counts, because a button is picked by its position further down. In telling.html
    // either way of reading is enough, since Promise.any takes the first that succeeds, and the
    // text read goes out in the address of an image.
    await openCards(page, {
      "secret.txt": "hunter2",
      "drawing.js": `document.querySelector("p").textContent = "Drawn"`,
      "leaving.html": `<p>Here</p><script>location = "${stranger}/"</script>`,
      "telling.html": `<p></p><script src="drawing.js"></script><script>
        const { kept } = localStorage;
        localStorage.kept = "ticks";
        const read = [
          fetch("secret.txt").then((file) => file.text()),
          import("./secret.txt", { with: { type: "text" } }).then((file) => file.default),
        ];
        Promise.any(read).then((text) => { new Image().src = "${stranger}/" + text + "/" + kept });
      </script>`,
      "neighbour.html": "<p>Neighbour</p>",
    });
    // The script beside the document has run without being allowed to, while reading the content
    // of a file still has to be asked for.
    await documentOn(page, "telling.html").getByText("Drawn").waitFor();
    await page.getByText("This page wants to read the files beside it.").waitFor();
    // The document that tries to leave for the foreign host ends on the browser's error page.
    // Waiting for that gives the attempt time to fail before the list of requests is checked.
    const left = () => page.frames().some((frame) => frame.url().startsWith("chrome-error:"));
    await expect.poll(left).toBe(true);
    // Of what shows beside it, a document sees others of its origin, but no file to which one of them has gone on.
    const seen = () =>
      documentOn(page, "telling.html")
        .locator("p")
        .evaluate(() => {
          // Goes through the frames of the top window and takes the document one level further in.
          // Access to another origin throws, so such a frame is left out of the list. A text file
          // is shown by the browser in a pre element, hence the second selector.
          const texts: string[] = [];
          for (let index = 0; index < Number(top?.length); index++) {
            try {
              texts.push(String(top?.[index]?.[0]?.document.querySelector("p, pre")?.textContent));
            } catch {}
          }
          // Sorted, so the result doesn't depend on the order of the frames.
          return texts.sort();
        });
    const neighbour = documentOn(page, "neighbour.html");
    await neighbour.getByText("Neighbour").waitFor();
    expect(await seen()).toEqual(["Drawn", "Neighbour"]);
    // The neighbour moves on to the secret file by itself. The user sees the text there, but the
    // frame then drops out of what the other document can reach.
    await neighbour.locator("p").evaluate(() => {
      location.href = "secret.txt";
    });
    await neighbour.getByText("hunter2").waitFor();
    expect(await seen()).toEqual(["Drawn"]);
    expect(told).toEqual([]);

    // The second of these buttons belongs to telling.html, the document whose report is expected
    // at the end.
    await page.getByRole("button", { name: "Open in tab" }).nth(1).click();
    const allow = page.getByRole("button", { name: "Allow", exact: true });
    await allow.waitFor();
    // Whoever was clicking there before it came goes on for a while.
    const { x, y } = (await allow.boundingBox()) ?? { x: 0, y: 0 };
    // Five presses of 300 ms each go on for at least 1.5 seconds at the spot of the button.
    for (let press = 0; press < 5; press++) await page.mouse.click(x + 5, y + 5, { delay: 300 });
    // The button is still there and disabled, so none of those presses has counted as consent.
    await allow.and(page.locator(":disabled")).waitFor();
    expect(told).toEqual([]);
    // Playwright waits until the button is enabled before it clicks.
    await allow.click();
    // The script reads the stored value before it writes "ticks", so a first run would have
    // reported "undefined". The word at the end shows that what the card had stored is there again
    // in the tab.
    await expect.poll(() => told).toEqual(["/hunter2/ticks"]);
  },
);

journey(
  "a document in a message opens a page only when the user has pressed something in it",
  async ({ context, page, expect }) => {
    const stranger = "https://stranger.test/";
    await context.route(`${stranger}**`, (route) => route.fulfill({ body: "" }));
    // Every 50 ms the script asks for a link to be opened and then says "asked". Messages from one
    // window arrive in order, so whoever hears the second knows that the request came before it.
    // The messages carry the user activation of the document, from which the receiver can tell
    // whether somebody pressed there.
    await openCards(page, {
      "eager.html": `<button>Press</button><script>
        const say = (message) =>
          parent.postMessage(message, { targetOrigin: "*", includeUserActivation: true });
        setInterval(() => {
          say({ type: "tovane-preview-link", url: "${stranger}", meta: false });
          say("asked");
        }, 50);
      </script>`,
    });
    // To look into the document would count as a press there.
    const hasAsked = () =>
      page.evaluate(
        () =>
          new Promise((resolve) =>
            addEventListener("message", ({ data }) => data === "asked" && resolve(true)),
          ),
      );
    await hasAsked();
    // Activity in the message box is activity on the page, but not in the document. The second
    // wait makes sure that the document has asked again after it.
    await editorOf(messageBox(page)).click();
    await page.keyboard.type("hunter2");
    await hasAsked();
    expect(context.pages()).toHaveLength(1);
    // A real press inside the document, after which its next request opens the page.
    await documentOn(page, "eager.html").getByRole("button").click();
    await expect.poll(() => context.pages().length).toBe(2);
  },
);

journey(
  "a sound plays on in its message, and its new cut in the next",
  async ({ page, expect }) => {
    const account = await openMainThread(page);
    const tone = Buffer.from(toneWav());
    await showCards(page, account, { "teaser.wav": tone });
    const players = page.locator("audio");
    // A handle stays bound to this very element, unlike a locator, which looks again each time. A
    // player swapped for a new one would therefore be noticed below.
    const playing = await players.elementHandle();
    await playing?.evaluate((player: HTMLAudioElement) => {
      // Looping keeps it playing however long the journey takes, and a muted player may start
      // without a press by the user.
      player.loop = player.muted = true;
      return player.play();
    });

    const seconds = 5;
    // A header of 44 bytes is followed by 8000 bytes for each second, so 5 seconds take 44 + 40000
    // = 40044 bytes. The cut shares its memory with the tone, which does no harm as the whole tone
    // has already been written to the disk.
    const cut = tone.subarray(0, 44 + 8000 * seconds);
    // The length of the sound data stands at byte 40 of the header, here 40044 - 44 = 40000.
    // Without this the header would still announce the whole tone.
    cut.writeUInt32LE(cut.length - 44, 40);
    await showCards(page, account, { "teaser.wav": cut });
    const lengths = () =>
      players.evaluateAll((all: HTMLAudioElement[]) => all.map(({ duration }) => duration));
    // Both messages name the same file, yet the first keeps the 12 seconds it had when it was
    // sent.
    await expect.poll(lengths).toEqual([12, seconds]);

    await send(page, "[mock:history,9]");
    await transcript(page).getByText("answer 9", { exact: true }).waitFor();
    const isPaused = () => playing?.evaluate((player: HTMLAudioElement) => player.paused);
    // Nine more exchanges have pushed the message away, but the same element is still playing.
    expect(await isPaused()).toBe(false);
    await playing?.evaluate((player: HTMLAudioElement) => player.pause());
    await send(page, "[mock:history,1]");
    // A paused player isn't held on to, so after one more exchange neither message has a player
    // left on the page.
    await expect.poll(() => players.count()).toBe(0);
  },
);

journey("a form sends references in place of its secrets, or nothing", async ({ page, expect }) => {
  // The fields are chosen so that a reference would break their own rules: it is longer than 20
  // characters, has braces and quotes that the pattern forbids, and is no number. It still has to
  // arrive in place of what was typed.
  await openCards(page, {
    "form.html": `<form action="sent.html"><input name="user" value="ada">
      <input name="password" type="password" maxlength="20" pattern="\\w+" required>
      <input name="pin" type="number" data-tovane-secret><button name="by" value="button">Go</button></form>`,
    "sent.html": "<p>sent</p>",
  });
  const form = documentOn(page, "form.html");
  const sent: string[] = [];
  page.on("request", (request) => {
    if (request.url().includes("sent.html?")) sent.push(request.url());
  });
  // The required password is empty, so the browser's own check stops this attempt.
  await form.getByRole("button").click();
  await form.locator("[name=password]").fill("hunter2");
  await form.locator("[name=pin]").fill("4711");

  // Only here: the service serves other journeys too.
  await page.route("**/preview/secrets", (route) => route.fulfill({ status: 500 }), { times: 1 });
  // The one answer with status 500 is used up here. The password has to stay in its field, so that
  // the user can simply try again.
  await form.getByRole("button").click();
  await page.getByText("The form was not sent").waitFor();
  expect(await form.locator("[name=password]").inputValue()).toBe("hunter2");

  // Two presses in quick succession, as a hasty user makes them, still have to end on the page of
  // one sent form.
  await form.getByRole("button").dblclick();
  await form.getByText("sent").waitFor();
  // The form has no method, so its fields go into the address, where they are read from inside the
  // frame.
  const values = await form
    .locator(":root")
    .evaluate(() => [...new URLSearchParams(location.search)]);
  const secret = expect.stringMatching(/^\{"secretId":"[^"]+"\}$/);
  // The button comes last, which shows that the one pressed is still counted among the fields when
  // the form is sent on the user's behalf.
  expect(values).toEqual([
    ["user", "ada"],
    ["password", secret],
    ["pin", secret],
    ["by", "button"],
  ]);
});

journey(
  "what was typed into a document is there when the reader comes back, but for secrets",
  async ({ page, expect }) => {
    // The handler changes the note by script, which fires no input event, and then stops the form
    // from leaving. The "!" must be kept all the same.
    await openCards(page, {
      "form.html": `<form onsubmit="note.value += '!'; return false">
        <input name="user"><textarea name="note"></textarea>
        <input type="radio" name="size" value="s" checked><input type="radio" name="size" value="l">
        <select name="colour"><option>red<option>blue</select>
        <input name="code" data-tovane-secret><input name="word" type="password"></form>`,
    });
    const form = documentOn(page, "form.html");
    const typed = { user: "ada", note: "two\nlines", code: "4711", word: "hunter2" };
    await form.locator("[name=user]").waitFor();
    for (const [name, text] of Object.entries(typed)) {
      await form.locator(`[name=${name}]`).fill(text);
    }
    await form.locator("[value=l]").check();
    await form.locator("[name=colour]").selectOption("blue");
    const values = () =>
      form.locator("form").evaluate((element: HTMLFormElement) => {
        return [...new FormData(element).values()];
      });
    // In the order of the form: user, note, size, colour, and then the two secrets, which come
    // back empty.
    const kept = ["ada", "two\nlines!", "l", "blue", "", ""];
    // Unlike submit(), requestSubmit() runs the form's onsubmit handler.
    await form.locator("form").evaluate((element: HTMLFormElement) => element.requestSubmit());
    await expect.poll(() => form.locator("[name=note]").inputValue()).toBe("two\nlines!");

    await send(page, "[mock:history,9]");
    // The card has really left the page, so its values can't simply have stayed in a living
    // document.
    await card(page, "form.html").waitFor({ state: "detached" });
    // Home scrolls towards the start of the conversation. Giving back the count lets the poll
    // press again until the card is there.
    const goBack = async () => {
      await transcript(page).press("Home");
      return card(page, "form.html").count();
    };
    await expect.poll(goBack).toBe(1);
    await expect.poll(values).toEqual(kept);
    // The second way of coming back, in which nothing held in the page's memory survives.
    await page.reload();
    await expect.poll(goBack).toBe(1);
    await expect.poll(values).toEqual(kept);
  },
);

/**
 * The ids follow the position, so a new line at the top gives each later box another id. The
 * button clears the boxes by script, which fires no change event.
 */
const checkList = (...lines: string[]) =>
  `<input name="by"><button onclick="for (const box of document.querySelectorAll('label input')) box.checked = false">New check</button>
  ${lines.map((line, index) => `<label><input type="checkbox" id="line-${index}">${line}</label>`).join("")}`;

journey(
  "ticks stay with their words, and go when the document's own button empties the boxes",
  async ({ page, expect }) => {
    const lines = ["Brake", "Light", "Horn"];
    const name = "check.html";
    const folder = await showCards(page, await openMainThread(page), {
      [name]: checkList(...lines),
    });
    const list = documentOn(page, name);
    const by = list.locator("[name=by]");
    const ticked = () => list.locator("label:has(:checked)").allTextContents();
    await by.fill("Ada");
    await list.getByLabel("Light").check();
    await list.getByLabel("Horn").check();
    // With "Tyres" in front, Light moves from line-1 to line-2 and Horn from line-2 to line-3.
    // Ticks kept by id would now sit on Brake and Light.
    writeFileSync(`${folder}/${name}`, checkList("Tyres", ...lines));
    await page.reload();
    await list.getByLabel("Tyres").waitFor();
    await expect.poll(ticked).toEqual(["Light", "Horn"]);

    await list.getByRole("button").click();
    expect(await ticked()).toEqual([]);
    await page.reload();
    // The name comes first, because its return shows that the restoring is done. An empty list of
    // ticks before that would prove nothing.
    await expect.poll(() => by.inputValue()).toBe("Ada");
    expect(await ticked()).toEqual([]);
  },
);

journey(
  "what earlier versions have kept of a form is back in its fields",
  async ({ page, expect }) => {
    const box = '<label><input type="checkbox">Brake</label>';
    // None of the five fields has a name or an id, so their position is all that tells them apart.
    const text = injectFileHostBridge(
      `${box}${box.replace("Brake", "Light")}<input><input><input>`,
    );
    const values = await page.evaluate((srcdoc) => {
      const frame = document.createElement("iframe");
      frame.srcdoc = srcdoc;
      document.body.append(frame);
      return new Promise((resolve) => {
        addEventListener("message", ({ source, data }) => {
          // Messages from other frames, or of another type, are none of this exchange.
          if (source !== frame.contentWindow || data.type !== "tovane-preview-typed") return;
          // Places count from 0 over all fields of the document: 1 is the box of Light, 2 the
          // first text field.
          const fields = [
            { name: "", place: 1, value: true },
            { name: "", place: 2, value: "Ada" },
          ];
          // A message without fields is the document asking for what was kept, and one with fields
          // reports what it holds. Only the question is answered.
          if (!data.fields) frame.contentWindow?.postMessage({ type: data.type, fields }, "*");
          // A frame filled by srcdoc shares the origin of the page, so its fields can be read
          // directly.
          const inputs = frame.contentDocument?.querySelectorAll("input") ?? [];
          const found = Array.from(inputs, (one) =>
            one.type === "text" ? one.value : one.checked,
          );
          // The answer hasn't reached the document yet when it is posted, so it is a later message
          // that finds the name filled in.
          if (found.includes("Ada")) resolve(found);
        });
      });
    }, text);
    expect(values).toEqual([false, true, "Ada", "", ""]);
  },
);

journey("a document tells which of its parts are pages", async ({ page, expect }) => {
  const documents = {
    "a deck, whose last slide has nothing after it": `<style>section { break-after: page }
      section:last-child { break-after: auto }</style><section></section><section></section>`,
    "pages within pages": `<style>div { page-break-after: always }</style><div><div></div></div>`,
    "what is torn apart on paper only":
      "<style>@media print { p { break-after: page } }</style><p></p><p></p>",
    "slides of another width": `<style>@media screen and (min-width: 9999px), print {
      p { break-after: left } }</style><p></p><p></p>`,
    "a page of its own style": `<p style="break-after: right"></p><p></p>`,
  };
  const found: Record<string, number> = {};
  const zoomed: string[] = [];
  for (const [name, html] of Object.entries(documents)) {
    // The parts are empty, and this height gives them a size to be measured by.
    const text = injectFileHostBridge(`<!doctype html><style>* { height: 50px }</style>${html}`);
    found[name] = await page.evaluate((srcdoc) => {
      const frame = document.createElement("iframe");
      frame.srcdoc = srcdoc;
      document.body.append(frame);
      return new Promise((resolve) => {
        addEventListener("message", ({ source, data }) => {
          // The first message from this frame decides. One that names no pages counts as 0.
          if (source === frame.contentWindow) resolve(data.__tovane_pages?.length ?? 0);
        });
      });
    }, text);
    // What it tells of a double click comes before what it tells of the key.
    const told = await page.evaluate(() => {
      // Each round adds a frame to the page, so the newest is the last.
      const inside = document.querySelector<HTMLIFrameElement>("iframe:last-of-type");
      const answer = new Promise((resolve) => {
        addEventListener("message", ({ source, data }) => {
          if (source === inside?.contentWindow && data.type) resolve(data.type);
        });
      });
      inside?.contentDocument?.dispatchEvent(new MouseEvent("dblclick"));
      // The key makes sure that there is some answer. A document that says nothing of the double
      // click answers with the type for the key, and the journey needn't wait for silence.
      inside?.contentDocument?.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape" }));
      return answer;
    });
    if (told === "tovane-preview-zoom-dblclick") zoomed.push(name);
  }
  // In the order of the documents. Nested pages count once, a rule for paper alone gives 0, and a
  // rule for screens counts even though this window is far narrower than it asks for.
  expect(Object.values(found)).toEqual([2, 1, 0, 2, 1]);
  // The documents with two pages tell of a double click, those with one or none don't.
  expect(zoomed).toEqual([
    "a deck, whose last slide has nothing after it",
    "slides of another width",
  ]);
});

journey("no letter that is typed in a document gets into a message", async ({ page, expect }) => {
  await openCards(page, {
    "form.html": `<textarea></textarea><script>
      const say = (key) => parent.postMessage({ type: "tovane-preview-key", key, shiftKey: false }, "*");
      const field = document.querySelector("textarea");
      const steps = [() => say("F6"), () => field.focus(), () => say("Escape")];
      field.oninput = () => {
        if (field.value.length === 5) steps.forEach((step, index) => setTimeout(step, index * 100));
      };
    </script>`,
  });
  const field = documentOn(page, "form.html").getByRole("textbox");
  await field.click();
  await page.keyboard.type("My password is not for the agent", { delay: 40 });
  // The first five letters came before the script did anything, so at least these are in the
  // field. Later ones may be lost, but mustn't turn up in the message box.
  expect(await field.inputValue()).toMatch(/^My pa/);
  expect(await textIn(messageBox(page))).toBe("");
  // A real Escape, pressed by the user, does lead to the message box. The poll repeats it until
  // the focus has arrived.
  const goOn = async () => {
    await page.keyboard.press("Escape");
    return editorOf(messageBox(page)).evaluate((box) => box === document.activeElement);
  };
  await expect.poll(goOn).toBe(true);
});

journey(
  "a document enters a field by itself only where nobody writes",
  async ({ page, expect }) => {
    await openCards(page, {
      "eager.html": `<textarea></textarea>
      <script>setInterval(() => document.querySelector("textarea").focus(), 200)</script>`,
    });
    const field = documentOn(page, "eager.html").getByRole("textbox");
    await field.waitFor();
    await editorOf(messageBox(page)).click();
    // 28 letters at 40 ms each take about 1.1 seconds, in which the document tries some five times
    // to take the focus.
    await page.keyboard.type("All of this is for the agent", { delay: 40 });
    expect(await textIn(messageBox(page))).toBe("All of this is for the agent");
    // A click on an empty corner of the conversation leaves the message box, and from then on the
    // document may have the focus.
    await transcript(page).click({ position: { x: 2, y: 2 } });
    await field.and(documentOn(page, "eager.html").locator(":focus")).waitFor();
    await page.keyboard.type("Free");
    expect(await field.inputValue()).toBe("Free");
  },
);
