import { expect, test } from "vitest";
import { askOutsideSignOut, beginSignOut } from "./signingOut";

test("drops a response from before a sign-out, and sends the next request after it", async () => {
  const replies: ((user: string) => void)[] = [];
  const answer = askOutsideSignOut(() => new Promise<string>((resolve) => replies.push(resolve)));
  await Promise.resolve();
  const end = beginSignOut();
  replies[0]?.("former user");
  await new Promise((resolve) => setTimeout(resolve));
  expect(replies).toHaveLength(1);

  end();
  await new Promise((resolve) => setTimeout(resolve));
  replies[1]?.("nobody");
  await expect(answer).resolves.toBe("nobody");
});
