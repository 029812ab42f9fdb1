/*
 * Describes the pages of a village as a table from path to function. Each function gets a `Visit`
 * and returns title, lead and content for the common frame; it sends nothing and sets no cookie.
 * The table has two readers: the routes are made from it, and the search engine calls each
 * function with an empty query to read its text. So a function has to work without a request at
 * hand. What moves in the browser comes from script strings, which go in through `raw`, because
 * escaping would break their quotes.
 */
import { html, raw } from "hono/html";
import { adPictures } from "./ad-pages.ts";
import { chronicle } from "./chronicle.ts";
import type { PageContent } from "./site-page.ts";
import type { Village } from "./villages.ts";

/**
 * Made anew for each page, so links to the neighbour follow the village that was asked for. `sent`
 * can hold a field twice, as the guest book has two inputs named "companion": its list therefore
 * walks all entries, where `get` would give only the first. With an empty query the size is 0 and
 * no list appears. A missing or empty "name" likewise leaves out the thanks, as `html` shows
 * nothing for null, false or an empty string.
 */
export interface Visit extends Village {
  /** How often this browser has opened the guest book, with this time. */
  count: number;
  /** What its address brings along. */
  sent: URLSearchParams;
}

/** The clip is silent, so a tone follows whatever the film does. */
const filmScript = `
const film = document.querySelector("video");
const tone = document.querySelector("audio");
const follow = () => {
  tone.currentTime = film.currentTime;
  tone.playbackRate = film.playbackRate;
  tone.volume = film.volume;
  tone.muted = film.muted;
  if (film.paused || film.ended) tone.pause();
  else tone.play();
};
for (const type of ["play", "playing", "pause", "ended", "seeked", "ratechange", "volumechange"]) {
  film.addEventListener(type, follow);
}
document.querySelector("button").onclick = () => film.requestFullscreen();`;

/**
 * Puts the neighbour's origin into the script as it is, so it must hold no quote. The name of a
 * button picks its action, so the names in the markup have to match the keys of `actions`.
 * `listenTo` is defined below them, but looked up only at a click, when it exists. Camera and
 * microphone are released after three seconds. The alerts run in an endless loop, five seconds
 * after the press. Leaving is questioned only while the letter holds text. At load two windows are
 * asked for without a press: one by `open`, one by clicking a link that is not in the document.
 */
const asksScript = (otherOrigin: string) => `
const answer = document.querySelector("output");
const say = (text) => answer.textContent = text;
const refused = ({ message }) => say("No: " + message);
const actions = {
  place: () => navigator.geolocation.getCurrentPosition(
    ({ coords }) => say("You are at " + coords.latitude + ", " + coords.longitude + "."), refused),
  camera: () => listenTo({ video: true }, "The camera is on."),
  microphone: () => listenTo({ audio: true }, "The microphone is on."),
  alerts: () => {
    say("The first question comes in five seconds.");
    setTimeout(() => { for (;;) alert("Are you still there?"); }, 5000);
  },
};
const listenTo = (wish, text) => navigator.mediaDevices.getUserMedia(wish).then((stream) => {
  say(text);
  setTimeout(() => { for (const track of stream.getTracks()) track.stop(); }, 3000);
}, refused);
for (const button of document.querySelectorAll("button")) button.onclick = actions[button.name];

const letter = document.querySelector("textarea");
addEventListener("beforeunload", (event) => { if (letter.value) event.preventDefault(); });

// Nobody has asked for these.
const link = Object.assign(document.createElement("a"), { href: "${otherOrigin}/", target: "_blank" });
addEventListener("load", () => {
  open("${otherOrigin}/dark");
  link.click();
});`;

/** A form sends no editable element by itself. */
const letterScript = `
const letter = document.querySelector("[contenteditable]");
document.querySelector("form").addEventListener("formdata", ({ formData }) => {
  formData.append("letter", letter.innerText);
});`;

/**
 * Counts the runs of a timer set to 250 ms, and lists when the browser has held it back. Only a
 * gap of more than 2 s between two runs is listed: runs at 1000 ms and 4500 ms give "A pause of
 * 3.5 s", while a gap of 1 s is passed over. `last` has to be renewed at each run, also without a
 * pause, or else the gap would grow from the start and soon every run would be listed. The counter
 * rises by one after a pause, however many ticks were missed.
 */
const clockScript = `
let ticks = 0;
let last = Date.now();
setInterval(() => {
  const now = Date.now();
  document.querySelector("output").textContent = ++ticks;
  if (now - last > 2000) {
    const pause = document.createElement("li");
    pause.textContent = "A pause of " + ((now - last) / 1000).toFixed(1) + " s";
    document.querySelector("ul").append(pause);
  }
  last = now;
}, 250);`;

/**
 * Ten minutes, the longest that "/slow" holds back its answer.
 */
const maxWaitMs = 600_000;

/**
 * The middleware of "/slow" waits for this time and the page names it in its lead, so both have to
 * take it from here for the text to be true. The search engine renders the page without that
 * middleware: its empty query gives 3000, so the text says "3 s" though nothing was waited for.
 */
export function waitOf(sent: URLSearchParams): number {
  // The 3000 stands in only for a missing `ms`. An empty value gives 0, and so does "abc", because
  // `|| 0` replaces the NaN that `Math.min` and `Math.max` would pass on. Then the range is kept:
  // "-5" gives 0, "1000" stays, and "900000" gives 600000.
  return Math.min(Math.max(Number(sent.get("ms") ?? 3000) || 0, 0), maxWaitMs);
}

/** The pages of both villages, by their paths. */
export const villagePages: Record<string, (visit: Visit) => PageContent> = {
  "/": ({ site, other }) => ({
    title: "Welcome",
    lead: `${site.name} is a small village in the hills, with a guest book, a film and a very long history.`,
    content: html`<img src="/picture" alt="Hills in the evening sun" />
      <ul>
        <li><a href="/form">Guest book</a></li>
        <li><a href="/sign-in">Your account</a></li>
        <li><a href="/film">The village film</a></li>
        <li><a href="/asks">Questions to our visitors</a></li>
        <li><a href="/slow?ms=3000">The slow road</a></li>
        <li><a href="/long">Our history</a></li>
        <li><a href="/dark">The village at night</a></li>
        <li><a href="/files/small.txt">The bus timetable, to keep</a></li>
        <li><a href="/files/big.bin?seconds=20&amp;mb=20">All our photographs, a large file</a></li>
        <li><a href="/ads">The market</a></li>
        <li><a href="/clock">The church clock</a></li>
        <li><a href="${other.origin}/">${other.name}, the next village</a></li>
        <li><a href="${other.origin}/" target="_blank">${other.name} in a new tab</a></li>
        <li><a href="mailto:mayor@village.example">Write to the mayor</a></li>
      </ul>
      <figure>
        <a href="${other.origin}/"><img src="${other.origin}/picture" alt="The hills of ${other.name}" /></a>
        <figcaption>The view from ${other.name}. Press the picture to go there.</figcaption>
      </figure>`,
  }),

  "/form": ({ count, sent }) => ({
    title: "Guest book",
    lead: `Visit ${count}`,
    content: html`${
      sent.get("name") &&
      html`<p role="status">Thank you, ${sent.get("name")}!</p>
        <p class="entry">Sent by ${sent.get("name")}</p>`
    }
      ${sent.size > 0 && html`<ul class="sent">${[...sent].map(([field, value]) => html`<li>${field}: ${value}</li>`)}</ul>`}
      <form>
        <label>Name <input name="name" autocomplete="name" required /></label>
        <label>E-mail <input name="email" type="email" autocomplete="email" /></label>
        <label>You came
          <select name="way"><option>on foot</option><option>by bus</option><option>by chance</option></select>
        </label>
        <label><input name="again" type="checkbox" /> I will come again</label>
        <label>What did you like? <textarea name="words" rows="5"></textarea></label>
        <fieldset>
          <legend>The weather was</legend>
          <label><input name="weather" type="radio" value="sunny" checked /> sunny</label>
          <label><input name="weather" type="radio" value="cloudy" /> cloudy</label>
          <label><input name="weather" type="radio" value="wet" /> wet</label>
        </fieldset>
        <fieldset>
          <legend>You saw</legend>
          <label><input name="saw" type="checkbox" value="the mill" /> the mill</label>
          <label><input name="saw" type="checkbox" value="the bear" /> the bear</label>
        </fieldset>
        <label>First companion <input name="companion" /></label>
        <label>Second companion <input name="companion" /></label>
        <div id="letter-label">A letter to the mayor</div>
        <p contenteditable="true" role="textbox" aria-labelledby="letter-label"></p>
        <button>Sign</button>
      </form>
      <script>${raw(letterScript)}</script>`,
  }),

  "/film": () => ({
    title: "The village film",
    lead: "Twelve seconds, one tone for each.",
    content: html`<figure><video src="/film.webm" controls></video></figure>
      <audio src="/film.wav" preload="auto"></audio>
      <button>Full screen</button>
      <script>${raw(filmScript)}</script>`,
  }),

  "/asks": ({ other }) => ({
    title: "Questions to our visitors",
    lead: "This page wants to know a lot. You can always say no.",
    content: html`<p>
        <button name="place">Where are you?</button>
        <button name="camera">Camera</button>
        <button name="microphone">Microphone</button>
        <button name="alerts">Ask again and again</button>
      </p>
      <p><output>Nothing was asked yet.</output></p>
      <label>A letter that should not get lost <textarea rows="5"></textarea></label>
      <script>${raw(asksScript(other.origin))}</script>`,
  }),

  "/ads": ({ site }) => ({
    title: "The market",
    lead: "Every Saturday in front of the church. This page is paid for by two ads.",
    content: html`<p><img src="${site.adOrigin}${adPictures[0]}" alt="" /></p>
      <img src="/picture" alt="Hills in the evening sun" />
      <p>Cheese, bread and candles, from eight to noon.</p>
      <p><img src="${site.adOrigin}${adPictures[1]}" alt="" /></p>`,
  }),

  "/clock": () => ({
    title: "The church clock",
    lead: "It ticks four times a second while anybody may hear it.",
    content: html`<p><output>0</output> ticks</p>
      <ul></ul>
      <script>${raw(clockScript)}</script>`,
  }),

  "/slow": ({ sent }) => ({
    title: "The slow road",
    lead: `This page took ${waitOf(sent) / 1000} s to get here.`,
    content: html`<p>
      Take it again in <a href="/slow?ms=1000">1 s</a>, <a href="/slow?ms=10000">10 s</a>
      or <a href="/slow?ms=60000">a minute</a>.
    </p>`,
  }),

  "/long": ({ other }) => ({
    title: "Our history",
    lead: "Five thousand years, and a word from the next village.",
    content: html`<iframe src="${other.origin}/dark" title="${other.name} at night" height="320"></iframe>
      ${chronicle}`,
  }),

  "/dark": ({ site }) => ({
    title: `${site.name} at night`,
    lead: "The lamps are out, and the owls are awake.",
    content: html`<p>On clear nights you can see the lights of the valley. <a href="/">Back to the day</a></p>`,
    isDark: true,
  }),
};
