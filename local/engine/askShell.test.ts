/*
 * Asks several questions at once through the one shared shell and checks that each promise gets
 * its own text, empty for a missing program.
 */
import { expect, it } from "vitest";
import { askShell } from "./askShell";

it("answers each question in order, whatever the words and the answers hold", async () => {
  const odd = "it's; exit `exit` $HOME\n";
  const answers = ["a\0\nb", odd, "", "last"].map((text) =>
    askShell(["printf", "%b", text.replace("\0", "\\0")]),
  );
  expect(await Promise.all([askShell(["no-such-program"]), ...answers])).toEqual([
    "",
    "a\0\nb",
    odd,
    "",
    "last",
  ]);
});
