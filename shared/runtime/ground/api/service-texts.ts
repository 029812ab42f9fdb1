import { msg } from "@lingui/core/macro";

/**
 * What the service tells people who do nothing unusual. Nothing but its test imports this list: it brings the texts into
 * the catalogues, where `translateKnown` finds them by their English words.
 */
export const serviceTexts = [
  msg`An agent with this name already exists in this space.`,
  msg`Enter a valid email address`,
  msg`It was copied, but the original could not be removed.`,
  msg`Only an admin can delete this space.`,
  msg`Only an admin can manage the members of this space.`,
  msg`Only another admin can change your membership.`,
  msg`The computer did not start.`,
  msg`The connection to the computer was lost.`,
  msg`The disk of the service is full.`,
  msg`The program on that computer has to be updated first.`,
  msg`There is no proxy here, pages load directly`,
  msg`There is no room for another space right now.`,
  msg`This file is larger than the service takes.`,
  msg`This file is no picture.`,
  msg`This item is no longer there.`,
  msg`This person is a member of the space already.`,
  msg`This sign-in could not be confirmed. Please try again.`,
  msg`Wrong or expired code`,
];
