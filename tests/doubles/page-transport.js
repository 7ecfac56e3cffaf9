// The page's end of the line to a test. `main-process.ts` puts it before the scripts of a page, and
// gives it `missing`: the members that the page is to do without.

const listeners = new Set();

const result = ({ value, error }) => {
  if (error !== undefined) throw new Error(error);
  return value;
};

// oxlint-disable-next-line no-unused-vars -- the script behind this one builds the page's object on it
const transport = {
  call: async (channel, args) => result(await window.askMainProcess(channel, args)),
  post: (channel, args) => void window.askMainProcess(channel, args),
  callBlocking(channel, args) {
    const request = new XMLHttpRequest();
    request.open("POST", "/ask-main-process", false);
    request.send(JSON.stringify([channel, args]));
    return result(JSON.parse(request.responseText));
  },
  subscribe(channel, listener) {
    const entry = { channel, listener };
    listeners.add(entry);
    return () => listeners.delete(entry);
  },
  publish(name, api) {
    const members = Object.entries(api).filter(([group]) => !missing.includes(group));
    window[name] = Object.fromEntries(
      members.map(([group, value]) => {
        if (typeof value !== "object") return [group, value];
        const kept = Object.entries(value).filter(
          ([member]) => !missing.includes(`${group}.${member}`),
        );
        return [group, Object.fromEntries(kept)];
      }),
    );
  },
  pathForFile: () => "",
  arguments: [],
  platform: "linux",
  architecture: "x64",
  environment: {},
};

window.hearMainProcess = (channel, payload) => {
  for (const entry of listeners) if (entry.channel === channel) entry.listener(...payload);
};
