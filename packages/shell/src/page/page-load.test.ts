import { expect, test } from "vitest";
import { PageLoad } from "./page-load.ts";

test("a page that is asked for twice at once is loading until it is there", () => {
  const load = new PageLoad();
  const address = "https://example.invalid/";
  load.ask(address);
  load.ask(address);
  load.leaving(address, false);
  load.answered(address, { errorText: "net::ERR_ABORTED" });
  load.answered(address, { loaderId: "2" });
  load.arrived(undefined);
  expect(load.loading).toBe(true);
  load.loaded();
  expect(load.loading).toBe(false);
});
