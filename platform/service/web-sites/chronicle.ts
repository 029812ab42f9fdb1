/*
 * Builds, once at load, a fixed block of HTML with 5000 numbered paragraphs; it is marked as raw,
 * so the sentences have to be valid HTML as they stand.
 */
import { raw } from "hono/html";

const years = 5000;

const events = [
  "The first snow came early, and the sheep were brought down before the bridge was closed.",
  "A new bell was hung in the tower. It could be heard as far as the mill.",
  "The summer was dry, so the well by the church had to do for everybody.",
  "Someone painted the school blue overnight. It has stayed blue since.",
  "The baker's son married the miller's daughter, and there was cake for three days.",
  "A traveller left a map behind that showed a lake where there is none.",
  "The road to the valley was mended with stones from the old wall.",
  "Nothing happened, which was thought to be a good sign.",
  "The post came twice in one week. Nobody could explain it.",
  "A bear was seen at the edge of the wood, and was gone again by noon.",
  "The choir sang in the square until the rain began, and then in the barn.",
];

/** A paragraph for each year. */
export const chronicle = raw(
  Array.from({ length: years }, (_, index) => {
    const year = index + 1;
    // The remainder runs from 0 to 10, so each year has a sentence: year 1 takes the second one,
    // year 11 the first, and year 12 the second again.
    return `<p id="${year}"><b>Year ${year}.</b> ${events[year % events.length]}</p>`;
  }).join("\n"),
);
