import { expect, test } from "vitest";
import { fakeShell } from "../../tests/doubles/desktop-shell.ts";
import { openLinksOutside } from "./outside-links.ts";

test("a framed page's link opens in the user's browser, and nothing but the web's", () => {
  const { shell, done, openWindow } = fakeShell();
  const { contents } = openWindow();
  openLinksOutside(contents, shell.system);
  const asked = ["https://example.org/a", "file:///etc/passwd", "javascript:alert(1)", "nonsense"];
  for (const address of asked) contents.windowRequested.raise(address);
  expect(done.openedAddresses).toEqual(["https://example.org/a"]);
});
