/*
 * Gives CodeHost the data from which it makes the repositories of one sample owner when a name
 * below that owner is first asked for. The entries cover different cases: a public one with a
 * second branch, a private one, one that refuses pushes and one without commits. The order of
 * commits matters, since a branch named in "from" must already exist when git reads the next
 * commit.
 */
import type { NewRepository } from "./code-host.ts";

/**
 * Date.UTC counts months from 0, so the 0 is January.
 */
const monday = Date.UTC(2026, 0, 5, 9);
/**
 * In milliseconds, as 24 × 60 × 60 × 1000; importStream turns the sums into whole seconds.
 */
const day = 86_400_000;

/**
 * The template adds no indentation to the content, so callers bring their own four spaces.
 */
const page = (content: string) => `<!doctype html>
<html lang="en">
  <meta charset="utf-8" />
  <title>Acme</title>
  <link rel="stylesheet" href="style.css" />
  <main>
${content}
  </main>
</html>
`;

const welcome = `    <h1>Acme</h1>
    <p>We make everything that you could ever need.</p>`;

/** The first part of all their names. */
export const sampleOwner = "acme/";

/** Something to connect to without an account anywhere. */
export const sampleRepositories: NewRepository[] = [
  {
    name: `${sampleOwner}website`,
    isPublic: true,
    commits: [
      {
        branch: "main",
        message: "Begin the website\n",
        time: monday,
        files: {
          "README.md": "# Acme's website\n\nOpen `index.html` in a browser.\n",
          "index.html": page("    <h1>Acme</h1>"),
        },
      },
      {
        branch: "main",
        message: "Say what we do\n",
        time: monday + day,
        files: {
          "index.html": page(welcome),
          "style.css":
            "main {\n  max-width: 40rem;\n  margin: 4rem auto;\n  font-family: sans-serif;\n}\n",
        },
      },
      {
        branch: "feature/x",
        from: "main",
        message: "Add a page for contact\n",
        time: monday + 2 * day,
        files: {
          "contact.html": page("    <h1>Contact</h1>\n    <p>Write to team@acme.example.</p>"),
        },
      },
    ],
  },
  {
    name: `${sampleOwner}notes`,
    isPublic: false,
    commits: [
      {
        branch: "main",
        message: "Keep our notes here\n",
        time: monday,
        files: {
          "README.md": "# Notes\n\nFor members of Acme only.\n",
          "meetings/monday.md":
            "# Monday\n\n- The website is online.\n- Next: a page for contact.\n",
        },
      },
    ],
  },
  {
    name: `${sampleOwner}locked`,
    isPublic: true,
    isProtected: true,
    commits: [
      {
        branch: "main",
        message: "Write down the rules\n",
        time: monday,
        files: { "README.md": "# Rules\n\nNobody pushes to `main`.\n" },
      },
    ],
  },
  { name: `${sampleOwner}empty`, isPublic: true },
];
