import { t } from "@zundra/localization/strings";
import { expect, test } from "vitest";
import { toolCatalogEntry } from "./tool-catalog.ts";

test("tools of our own are told in our words, others in their first useful sentence", () => {
  expect(toolCatalogEntry("mcp__zundra_tools__edit_image", t)).toMatchObject({
    title: "Image editing",
    icon: "image",
  });
  expect(toolCatalogEntry("render_dashboard", t)?.title).toBe("Chart rendering");
  const description =
    "This is a tool from the Acme v2.1 server. Use this to ship. Ships a parcel. Never twice.";
  const name = "mcp__acme_post__ship_parcel";
  expect(toolCatalogEntry({ name, title: "ship_parcel", description }, t)).toEqual({
    id: name,
    icon: "rocket",
    title: "Ship parcel",
    description: "Ships a parcel",
    badge: "Acme post",
  });
  expect(toolCatalogEntry({ name: " " }, t)).toBeNull();
});
