import { expect, test } from "vitest";
import { redactUrl, reportedPath } from "./redactUrl";

test.each([
  ["https://app.example/open-desktop?code=s3cret&x=1", "https://app.example/open-desktop?code=[hidden]&x=1"],
  ["GET /a#t=s3cret", "GET /a#t=[hidden]"],
  [
    "/login?redirectUrl=%2Finvitations%2Faccept%3Ftoken%3Ds3cret%26y%3D2",
    "/login?redirectUrl=%2Finvitations%2Faccept%3Ftoken%3D[hidden]%26y%3D2",
  ],
  ["/api/v1/workspaces/invitations/s3cret/accept", "/api/v1/workspaces/invitations/[hidden]/accept"],
  [
    "https://media.example/a.m4s?X-Amz-Expires=600&X-Amz-Signature=s3cret",
    "https://media.example/a.m4s?X-Amz-Expires=600&X-Amz-Signature=[hidden]",
  ],
  [
    "/a.m4s?Policy=s3cret&Signature=s3cret&Key-Pair-Id=K",
    "/a.m4s?Policy=[hidden]&Signature=[hidden]&Key-Pair-Id=[hidden]",
  ],
  ["/usage?category=tokens&format=csv", "/usage?category=tokens&format=csv"],
])("%s", (text, redacted) => expect(redactUrl(text)).toBe(redacted));

test("a request is reported without its query", () => {
  expect(reportedPath("/auth/exchange?code=s3cret")).toBe("/auth/exchange");
});
