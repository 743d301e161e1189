// @vitest-environment jsdom
import { QueryClientProvider } from "@tanstack/react-query";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { testRefusal } from "../../api/testRefusal";
import { workspacesApi } from "../../api/workspacesApi";
import { queryClient } from "../../stores/queryClient";
import { toast } from "../../ui/toast";
import { InviteMembersDialog } from "./InviteMembersDialog";

const buttonNamed = (name: string) =>
  vi.waitUntil(() =>
    [...document.querySelectorAll("button")].find(
      (one) => !one.disabled && [one.textContent, one.ariaLabel].includes(name),
    ),
  );

const shownChips = () =>
  [...document.querySelectorAll('[aria-label^="Remove "]')].map((one) => one.ariaLabel);

async function open(onClose = vi.fn(), blockedEmails: string[] = []) {
  const root = createRoot(document.createElement("div"));
  root.render(
    <QueryClientProvider client={queryClient}>
      <InviteMembersDialog
        slug="acme"
        blockedEmails={blockedEmails}
        canAssignRoles={false}
        onClose={onClose}
      />
    </QueryClientProvider>,
  );
  const field = await vi.waitUntil(() => document.querySelector("input"));
  const paste = (text: string) => {
    const clipboardData = { getData: () => text };
    return field.dispatchEvent(
      Object.assign(new Event("paste", { bubbles: true, cancelable: true }), { clipboardData }),
    );
  };
  return { root, field, paste };
}

it("leaves a refused paste in the field, where another one replaces what is selected", async () => {
  const { root, field, paste } = await open();
  paste("ada@example.com\r\nn/a\r\nbob@example.com\r\n");
  await vi.waitFor(() => expect(field.value).toBe("ada@example.com, n/a, bob@example.com"));
  const invalid = field.value.indexOf("n/a");
  field.setSelectionRange(invalid, invalid + 3);
  paste("cy@example.com\r\n");
  await vi.waitFor(() => expect(field.value).toBe(""));
  expect(shownChips()).toEqual(["Remove ada@example.com", "Remove cy@example.com", "Remove bob@example.com"]);
  root.unmount();
});

it("leaves a piece of an address to the field, also when a space was copied with it", async () => {
  const { root, paste } = await open();
  expect(["ada@exam", "ple.com ", "ada@example.com "].map(paste)).toEqual([true, true, false]);
  root.unmount();
});

it("keeps the list when somebody on it is blocked, and says who", async () => {
  const invite = vi.spyOn(workspacesApi, "invite").mockResolvedValue({});
  const onClose = vi.fn();
  const { root, paste } = await open(onClose, ["Bob@example.com"]);
  paste("ada@example.com, bob@example.com");
  (await buttonNamed("Submit")).click();
  await vi.waitFor(() => expect(document.body.textContent).toContain("included: bob@example.com"));
  expect(shownChips()).toHaveLength(2);
  expect([invite, onClose].map(({ mock }) => mock.calls)).toEqual([[], []]);
  root.unmount();
});

it("closes nothing when its response comes after the user has closed it: the next one may be open", async () => {
  let answer: (response: unknown) => void = () => {};
  const invite = vi
    .spyOn(workspacesApi, "invite")
    .mockReturnValue(new Promise((resolve) => (answer = resolve)));
  const reportSuccess = vi.spyOn(toast, "info").mockReturnValue(undefined);
  const onClose = vi.fn();
  const { root, paste } = await open(onClose);
  paste("ada@example.com, bob@example.com");
  (await buttonNamed("Submit")).click();
  await vi.waitFor(() => expect(invite).toHaveBeenCalledTimes(2));

  root.unmount();
  answer({});
  await vi.waitFor(() => expect(reportSuccess).toHaveBeenCalled());
  expect(onClose).not.toHaveBeenCalled();
});

it("takes no address while it sends, then shows why an address was refused, beside that address", async () => {
  let answer = () => {};
  const answered = new Promise<void>((resolve) => (answer = resolve));
  vi.spyOn(workspacesApi, "invite").mockImplementation(async (_slug, { email }) => {
    await answered;
    if (email.startsWith("bob")) throw testRefusal(409, { message: "This person is a member already." });
  });
  vi.spyOn(toast, "error").mockReturnValue(undefined);
  const { root, field, paste } = await open();
  paste("ada@example.com, bob@example.com");
  (await buttonNamed("Submit")).click();
  await vi.waitUntil(() => field.matches(":disabled"));

  answer();
  await vi.waitFor(() => expect(shownChips()).toEqual(["Remove bob@example.com"]));
  field.focus();
  field.blur();
  await vi.waitFor(() => expect(document.body.textContent).toContain("This person is a member already."));
  root.unmount();
});
