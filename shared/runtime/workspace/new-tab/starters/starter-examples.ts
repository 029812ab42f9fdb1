/*
 * Supplies the example prompts for each starter category, built anew whenever they are asked for.
 * A table maps each category to a function, and the lookup at the end calls the one that fits, so
 * titles and prompts are translated at that moment and not when the module loads. Small helpers
 * give the entries their common shape, with an icon or a picture. Nothing is cached, so two calls
 * give equal but distinct objects.
 */
import { t } from "@lingui/core/macro";
import type { PromptCategory } from "./prompt-categories.ts";

/**
 * Icon and image are both optional, and one website example has neither, so whatever draws an
 * example must cope with a title alone.
 */
export interface StarterExample {
  /** Unique within its category only. */
  id: string;
  /**
   * Translated, so it changes with the language; use `id` to recognise an example.
   */
  title: string;
  /**
   * A plain string such as "Wallet": the compiler does not notice a misspelt name.
   */
  icon?: string;
  /**
   * A path with folder and extension, such as "/hero-examples/video-f1.webp".
   */
  image?: string;
  /** What a click puts into the box. */
  prompt: string;
}

/**
 * All four parameters are strings, so the compiler does not notice two that are swapped. The icon
 * comes before the title.
 */
function row(id: string, icon: string, title: string, prompt: string): StarterExample {
  return { id, title, icon, prompt };
}

/**
 * Takes the bare name of the picture and adds folder and extension: "plumber-owner" becomes
 * "/hero-examples/plumber-owner.webp". The name need not match the id, which is "plumber" here.
 */
function card(id: string, picture: string, title: string, prompt: string): StarterExample {
  return { id, title, image: `/hero-examples/${picture}.webp`, prompt };
}

/**
 * The id also names the picture: "board" leads to "/hero-examples/slides-board.webp". Whoever
 * renames an id must rename the picture with it.
 */
function slides(id: string, title: string, deck: string, sections: string): StarterExample {
  // Stands inside the function so that it is translated at each call; as a constant of the module
  // it would keep the language of loading.
  const source = t`Use my uploaded data if I attached any; otherwise invent realistic sample content.`;
  // The three parts are translated separately and joined by single spaces, in the same order for
  // every language. Each must therefore be a whole sentence with its own full stop. For "board"
  // the prompt asks for the deck, then says where the content comes from, then lists what to
  // cover.
  return card(id, `slides-${id}`, title, `${deck} ${source} ${sections}`);
}

/**
 * The `Record` type demands an entry for every category, so a new category does not compile until
 * it has examples here. The values are functions because `t` translates when it is evaluated:
 * plain arrays would fix the language at loading. Ids may recur between categories, as "inbox"
 * does under `agent` and `automate`, so a key across categories needs the category as well.
 */
const examples: Record<PromptCategory, () => StarterExample[]> = {
  build: () => [
    row(
      "tolvy",
      "Robot",
      t`Personal assistant`,
      t`Build me a personal assistant app with a chat in the middle and my past conversations in a sidebar. It greets me with a summary of my day and keeps my notes and tasks. Make it calm, with warm white and one soft accent.`,
    ),
    row(
      "habit",
      "CheckCircle",
      t`Habit tracker`,
      t`Build me a habit tracker with a checklist for today, a progress ring and a view of the week. Store each habit with its schedule and streak. Keep it light and green, and easy to use on a phone.`,
    ),
    row(
      "expenses",
      "Wallet",
      t`Expense tracker`,
      t`Build me an expense tracker with this month's total, a budget and a list of transactions. Each expense has a merchant, a category, a date and an amount. Use a dark look with large, clear figures.`,
    ),
    row(
      "booking",
      "Calendar",
      t`Booking system`,
      t`Build me a booking system where clients pick a service, a day and a free time, with a calendar for my staff. Store services, opening hours and bookings, and never book a slot twice. Make it friendly and uncluttered.`,
    ),
    row(
      "team",
      "Kanban",
      t`Team task board`,
      t`Build me a task board for my team with columns for To do, In progress and Done, and cards that I can drag. Each task has a tag, an assignee and a due date. Keep it bright and compact.`,
    ),
    row(
      "crm",
      "AddressBook",
      t`Client CRM`,
      t`Build me a CRM with a searchable table of clients and a page for each deal. Track company, contact, stage and value, and total the open deals. Give it a clean look with a colour for each stage.`,
    ),
  ],
  // Each prompt says both what the agent does by itself and what it reports to the user, such as a
  // weekly briefing. The "inbox" here asks for an agent to be built, while the one under
  // `automate` asks for a task on a schedule.
  agent: () => [
    row(
      "inbox",
      "Envelope",
      t`Manage inbox`,
      t`Build me an AI agent that watches my inbox, drafts replies to routine emails and tells me each morning which ones need me.`,
    ),
    row(
      "research",
      "Binoculars",
      t`Track competitors`,
      t`Build me an AI research agent that follows my competitors' sites and news, collects what changed and sends me a weekly briefing with sources.`,
    ),
    row(
      "scheduler",
      "Calendar",
      t`Book appointments`,
      t`Build me an AI scheduling agent that watches for meeting requests, books a free slot in my calendar and tells me what it arranged.`,
    ),
    row(
      "support",
      "Headphones",
      t`Answer calls`,
      t`Build me an AI agent that takes my customers' calls and tickets, answers the common questions and reports the ones that need my decision.`,
    ),
  ],
  // Each prompt is complete in itself: a name, the navigation, a headline with the line below it,
  // the sections, a call to action and the look. The quoted words are meant as text for the site,
  // so a translation has to keep them recognisable as quotations. "saashero" is written out as an
  // object because it has neither picture nor icon, and both helpers demand one.
  website: () => [
    card(
      "archfirm",
      "archfirm-architecture",
      t`Architecture`,
      t`Build a website for Halden Works, an architecture studio that designs quiet houses. Navigation: Projects, Studio, Journal, Contact. Headline: "Rooms made of light", above "Houses that belong where they stand." Add selected projects, our process and the team, with "Start a project" as the call to action. Use full-page pictures, thin type and the colours of stone.`,
    ),
    card(
      "plumber",
      "plumber-owner",
      t`Local business`,
      t`Build a website for Brightpipe, a family plumbing business. Navigation: Services, Prices, Reviews. Headline: "Fixed right, the first time", above "Same-day repairs at a price agreed up front." Add services, the area we cover, reviews and a booking form, with "Book now" on every screen. Make it sturdy and friendly, in navy and yellow.`,
    ),
    card(
      "skinbrand",
      "skinbrand-skincare",
      t`Brand`,
      t`Build a shop for Oruna, a skincare brand with five simple products. Navigation: Shop, Rituals, Ingredients. Headline: "Less, but better for your skin", above "Short lists of ingredients, tested for months." Add bestsellers, product pages with sizes and reviews, and "Add to bag". Design it for phones first, in cream and clay.`,
    ),
    {
      id: "saashero",
      title: t`SaaS`,
      prompt: t`Build a marketing site for Plotwise, a software service for planning a team's work. Navigation: Product, Pricing, Customers, Docs. Headline: "Plans that keep up with you", above "One roadmap that updates as your team ships." Add features, customer logos, pricing and questions, with "Start free" and "See a demo". Draw it without photographs: dark, with a violet glow.`,
    },
    card(
      "rentalhome",
      "rentalhome-hotel",
      t`Vacation rental`,
      t`Build a website for Casa Miravela, a holiday home above the sea. Navigation: The house, Area, Availability. Headline: "Wake up to the water", above "Three bedrooms, a pool and nobody else around." Add a gallery, amenities, reviews, the host and a calendar with "Reserve". Design it for phones first, white and sunny.`,
    ),
    card(
      "chefstable",
      "chefstable-restaurant",
      t`Restaurant`,
      t`Build a website for Ember & Rye, a restaurant with twelve seats around an open fire. Navigation: Menu, Story, Visit. Headline: "A seat at the fire", above "Seven courses, Wednesday to Saturday." Add the tasting menu, the chef and opening hours, with "Book a table". Make it dark and candlelit, with serif type.`,
    ),
    card(
      "calmstudio",
      "calmstudio-wellness",
      t`Wellness studio`,
      t`Build a website for Stillmere, a studio for yoga and breathwork. Navigation: Classes, Teachers, Visit. Headline: "Come back to your breath", above "Small classes for every body." Add the timetable, teachers and memberships, with "Book a first class". Use soft greens and plenty of space.`,
    ),
    card(
      "flowerstall",
      "flowerstall-florist",
      t`Florist`,
      t`Build a website for Posy Lane, a florist that sells what is in season. Navigation: Bouquets, Weddings, Contact. Headline: "Picked this morning", above "Local flowers, delivered by bicycle." Add this week's bouquets, subscriptions and weddings, with "Order flowers". Make it feel like a magazine, in blush and deep green.`,
    ),
  ],
  // The lengths stand in the prompts themselves, from 5 to 8 seconds, and not in a field of their
  // own. "restyle" speaks of the user's own clip and so depends on one being supplied, while
  // "sandwich" first has its still generated and needs no file.
  video: () => [
    card(
      "f1",
      "video-f1",
      t`Text to video`,
      t`Make an 8-second clip of a racing car taking a corner at dusk. Low tracking camera, motion blur, cinematic style.`,
    ),
    card(
      "sandwich",
      "video-sandwich",
      t`Image to video`,
      t`Generate a still of a stacked sandwich, then turn it into a 5-second clip in which the layers drop into place. Slow push-in, bright commercial style.`,
    ),
    card(
      "restyle",
      "video-restyle",
      t`Video editing`,
      t`Restyle 6 seconds of my clip as a neon night scene. Keep the subject and the camera's movement as they are.`,
    ),
    card(
      "drums",
      "video-drums",
      t`Synced audio`,
      t`Make an 8-second clip of a drummer playing a solo, with a handheld camera and concert lighting. Every hit must be in sync with the audio.`,
    ),
  ],
  // Each prompt closes with what to leave out of the picture. Titles may recur between categories
  // just as ids may: "Architecture" also heads a website example, there under the id "archfirm".
  image: () => [
    card(
      "watch",
      "image-watch",
      t`Product`,
      t`Create a product photo of a steel wristwatch with a dark green dial. Soft studio light from the left, crisp and realistic. Leave out hands, text and logos.`,
    ),
    card(
      "app",
      "image-app",
      t`App UI`,
      t`Create a picture of three phone screens of a savings app, with a balance, a chart and goals. Even light, flat modern style on a pale violet background. Leave out hands and real brands.`,
    ),
    card(
      "logo",
      "image-logo",
      t`Logo`,
      t`Create a logo for a coffee roaster: a sun rising from a cup. Flat, evenly lit vector style in two colours on cream. Leave out gradients, shadows and lettering.`,
    ),
    card(
      "hotel",
      "image-hotel",
      t`Architecture`,
      t`Create a picture of a small desert hotel with arches around a pool. Low evening sun and long shadows, in the style of an architecture magazine. Leave out people, cars and signs.`,
    ),
  ],
  // Only the opening sentence and the list of contents are given here. The sentence about uploaded
  // data comes from the helper, so an entry that mentioned it too would say it twice.
  slides: () => [
    slides(
      "board",
      t`Board update`,
      t`Make a deck for our quarterly board meeting.`,
      t`Cover highlights, key figures, product, hiring, risks and the decisions we need.`,
    ),
    slides(
      "survey",
      t`Survey readout`,
      t`Make a deck that presents a customer survey.`,
      t`Cover method, respondents, main findings, quotes and recommendations.`,
    ),
    slides(
      "launch",
      t`Product launch`,
      t`Make a deck for a product launch.`,
      t`Cover the problem, the product, audience, pricing, timeline and how we measure success.`,
    ),
    slides(
      "workshop",
      t`Workshop`,
      t`Make a deck for a half-day team workshop.`,
      t`Cover goals, agenda, a warm-up, three exercises and next steps.`,
    ),
  ],
  // Each prompt opens with its own schedule, such as "Every morning at 8", since an example has no
  // separate field for the time. "watch" leaves the website open, so the user has to name it.
  automate: () => [
    row(
      "news",
      "Newspaper",
      t`Daily AI news digest`,
      t`Every morning at 8, send me a digest of the five most important AI news stories, with links.`,
    ),
    row(
      "inbox",
      "Envelope",
      t`Inbox triage`,
      t`Every morning, sort my new emails by urgency and draft replies to the ones that need an answer.`,
    ),
    row(
      "watch",
      "Eye",
      t`Watch a website`,
      t`Every hour, check a website that I name and tell me when something on it changes.`,
    ),
  ],
  "my-computer": () => [
    row(
      "downloads",
      "DownloadSimple",
      t`Clean up Downloads`,
      t`On my computer, tidy the Downloads folder by sorting its files into folders by type.`,
    ),
    row(
      "screenshots",
      "Image",
      t`Organize screenshots`,
      t`On my computer, gather all my screenshots into a folder named after today's date.`,
    ),
    row(
      "install",
      "Package",
      t`Install an app`,
      t`On my computer, download, install and open VLC.`,
    ),
  ],
  // The prompts name what the sheet has to hold, such as role, stage, interviewer and next step
  // for "hiring". Icons may recur: "Calendar" also stands at examples under `build` and `agent`.
  spreadsheet: () => [
    row(
      "budget",
      "Money",
      t`Monthly budget`,
      t`Make a spreadsheet that compares my planned and actual spending by category for each month.`,
    ),
    row(
      "hiring",
      "UsersThree",
      t`Hiring pipeline`,
      t`Make a spreadsheet that tracks candidates by role, stage, interviewer and next step.`,
    ),
    row(
      "calendar",
      "Calendar",
      t`Content calendar`,
      t`Make a spreadsheet that plans a month of posts with date, channel, topic and status.`,
    ),
  ],
  // As with the videos, the length is part of the wording: 15, 30 and 20 seconds. "voiceover"
  // speaks of "my product" without describing it, so that detail has to come from the user.
  audio: () => [
    row(
      "intro",
      "Microphone",
      t`Podcast intro`,
      t`Generate a 15-second podcast intro with a warm voice over upbeat music.`,
    ),
    row(
      "voiceover",
      "Waveform",
      t`Product voiceover`,
      t`Generate a 30-second voiceover that introduces my product in a calm, clear voice.`,
    ),
    row(
      "ad",
      "Megaphone",
      t`Radio ad`,
      t`Generate a 20-second radio ad for the weekend sale of a local bakery.`,
    ),
  ],
  // All three share the icon "FileText", so only the titles tell these rows apart.
  document: () => [
    row(
      "onepager",
      "FileText",
      t`One-pager`,
      t`Write a one-pager about my project that covers the problem, the solution and the next steps.`,
    ),
    row(
      "report",
      "FileText",
      t`Weekly report`,
      t`Write a weekly report with what we finished, what is blocked and what comes next.`,
    ),
    row(
      "spec",
      "FileText",
      t`Product spec`,
      t`Write a product spec for a new feature, with goals, user stories and open questions.`,
    ),
  ],
  // "org" states the size of its company and can be drawn from invented people. "funnel" speaks of
  // "our" sales but carries no figures.
  chart: () => [
    row(
      "funnel",
      "FunnelSimple",
      t`Funnel chart`,
      t`Make a chart of our sales funnel from first visit to purchase, with the drop at each step.`,
    ),
    row(
      "org",
      "TreeStructure",
      t`Org chart`,
      t`Make a chart of a company of twenty people that shows who reports to whom.`,
    ),
    row(
      "timeline",
      "ChartLine",
      t`Project timeline`,
      t`Make a chart of a three-month project with its phases and milestones.`,
    ),
  ],
};

/** In the language of the moment. */
export function starterExamplesFor(id: PromptCategory): StarterExample[] {
  // Each call runs the function of the category and returns a new array, so a comparison by
  // reference fails even for the same id. After a change of language the examples must be fetched
  // again, as those already handed out keep their old texts. There is no fallback: an id from
  // outside the type would find no function, and the call would throw.
  return examples[id]();
}
