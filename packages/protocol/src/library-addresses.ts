/** Where packages are served from that pages use. */
const packageServers = [
  "https://cdn.jsdelivr.net/npm/",
  "https://fastly.jsdelivr.net/npm/",
  "https://unpkg.com/",
];
const librariesServer = "https://cdnjs.cloudflare.com/ajax/libs/";

/** Libraries for charts and icons, under their names there. Nothing that a page asks of them reaches its writer. */
const libraries = [
  { package: "chart.js", folder: "Chart.js" },
  { package: "echarts", folder: "echarts" },
  { package: "lucide", folder: "lucide" },
];

const addresses = libraries.flatMap((library) => [
  ...packageServers.map((server) => `${server}${library.package}{@:version}?{/*}?`),
  `${librariesServer}${library.folder}/*`,
]);

const starts = libraries.flatMap((library) => [
  ...packageServers.map((server) => `${server}${library.package}`),
  `${librariesServer}${library.folder}/`,
]);

/** Whether it's one that also a page without a network reaches. */
export const isLibraryAddress = (address: string): boolean =>
  starts.some((start) => address.startsWith(start));

/** What a server sends with a page that may reach nothing but its own server and known libraries. */
export const closedNetworkHeaders: Readonly<Record<string, string>> = {
  "connection-allowlist": `(response-origin ${addresses.map((each) => `"${each}"`).join(" ")})`,
  // For browsers that don't know the other.
  "content-security-policy": [
    [
      "default-src 'self' 'unsafe-inline' 'unsafe-eval' data: blob:",
      ...packageServers,
      librariesServer,
    ].join(" "),
    "form-action 'self'",
  ].join("; "),
};
