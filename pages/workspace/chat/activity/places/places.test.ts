import { expect, test } from "vitest";
import { mapsUrlOf, mergePlaces, placeEmbedUrl, placeKeysOf, placeLinkResolver } from "./places.ts";

const maps = "https://www.google.com/maps";

test.each([
  [`${maps}?cid=1`, true],
  ["https://maps.google.co.uk/place/x", true],
  ["https://maps.app.goo.gl/abc", true],
  ["http://www.google.com/maps?cid=1", false],
  ["https://www.google.com:8443/maps?cid=1", false],
  ["https://user@www.google.com/maps?cid=1", false],
  ["https://www.google.com.evil.example/maps?cid=1", false],
  ["https://www.google.com/search?q=maps", false],
])("%s is a place on the map: %s", (mapsUrl, isPlace) => {
  expect(mapsUrlOf({ mapsUrl }) !== undefined).toBe(isPlace);
});

test("records of one place become one: what was known first stays, the rest is added", () => {
  const [place, ...others] = mergePlaces([
    { name: "Anker", placeId: "places/a1", rating: 4.6, address: "" },
    {
      title: "Anker - Google Maps",
      mapsUrl: `${maps}?query_place_id=a1`,
      rating: 1,
      address: "Hafen 3",
    },
    { title: " " },
    "Anker",
  ]);
  expect(place).toMatchObject({ name: "Anker", rating: 4.6, address: "Hafen 3" });
  expect(others).toEqual([]);
});

test.each([
  [`${maps}?cid=12&hl=de`, `${maps}?cid=12&output=embed`],
  [`${maps}?q=54.1,-8`, `${maps}?q=54.1%2C-8&output=embed`],
  [`${maps}/search/?api=1&query=Anker`, undefined],
])("the map of %s", (mapsUrl, embed) => {
  expect(placeEmbedUrl({ mapsUrl })).toBe(embed);
});

test("a link leads to the one place that it can mean", () => {
  const anker = { name: "Anker", mapsUrl: `${maps}?cid=1` };
  const twins = ["a", "b"].map((placeId) => ({ name: placeId, placeId, mapsUrl: `${maps}?cid=7` }));
  const placeOf = placeLinkResolver([anker, ...twins]);
  expect(placeOf(`${maps}?hl=de&cid=1#map`)).toMatchObject(anker);
  expect(placeOf(`${maps}?cid=7`)).toBeUndefined();
  expect(placeOf("javascript:alert(1)")).toBeUndefined();
  expect(placeKeysOf({ mapsUrl: `${maps}/` })).toEqual([]);
});
