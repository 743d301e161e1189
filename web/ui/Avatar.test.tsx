import { renderToStaticMarkup } from "react-dom/server";
import { expect, it } from "vitest";
import { Avatar } from "./Avatar";

it("shows the first letter of the name unless it holds something else", () => {
  const textOf = (child: string | false) =>
    renderToStaticMarkup(<Avatar name=" mara">{child}</Avatar>).replace(/<.*?>/g, "");
  expect([textOf(false), textOf("+2")]).toEqual(["M", "+2"]);
});
