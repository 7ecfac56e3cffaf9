/** Where the figure of a picture stands. */
export interface PortraitProfile {
  /** Of the picture's width: 0 to 1. */
  centerX: number;
  /** Width by height. */
  aspect: number;
  /** How the figure was found: by what is clear, by a plain ground, or not at all. */
  method: "alpha" | "background" | "geometric";
}

const geometric = (aspect = 1): PortraitProfile => ({ centerX: 0.5, aspect, method: "geometric" });

/** Pictures are measured at most this large, in pixels a side. */
const longestSide = 160;

/** Opacity below which a pixel counts as clear, and below which it doesn't count at all. */
const translucent = 0.88;
const invisible = 0.08;
/** Squared distances of colours: what is like the ground, and what may still belong to it. */
const alike = 1024;
const near = 1936;

/** Finds the head and shoulders of a figure. `pixels`: four bytes each, row by row. */
export function portraitAspect(
  pixels: Uint8ClampedArray | Uint8Array,
  width: number,
  height: number,
): PortraitProfile {
  const isWhole = [width, height].every((side) => Number.isInteger(side) && side >= 1);
  const count = width * height;
  if (!isWhole || count > longestSide ** 2 || pixels.length !== count * 4) return geometric();
  const unknown = geometric(width / height);

  const weights = new Float64Array(count);
  let clear = 0;
  for (let at = 0; at < count; at += 1) {
    const opacity = (pixels[at * 4 + 3] ?? 0) / 255;
    if (opacity < translucent) clear += 1;
    weights[at] = opacity < invisible ? 0 : opacity ** 2;
  }
  if (sum(weights) === 0) return unknown;
  let method: PortraitProfile["method"] = "alpha";
  if (clear < count * 0.02) {
    if (!removeGround(weights, pixels, width, height)) return unknown;
    method = "background";
  }
  const centerX = upperCentre(weights, width, height);
  if (centerX === undefined) return unknown;
  const isCentred = Math.abs(centerX - 0.5) < 0.004;
  return { centerX: isCentred ? 0.5 : centerX, aspect: width / height, method };
}

const sum = (values: Iterable<number>): number => {
  let total = 0;
  for (const value of values) total += value;
  return total;
};

function borderOf(width: number, height: number): number[] {
  const border = [];
  for (let x = 0; x < width; x += 1) border.push(x);
  for (let y = 1; y < height - 1; y += 1) {
    border.push(y * width);
    if (width > 1) border.push(y * width + width - 1);
  }
  if (height > 1) for (let x = 0; x < width; x += 1) border.push((height - 1) * width + x);
  return border;
}

/** False where the figure can't be told from what is behind it. */
function removeGround(
  weights: Float64Array,
  pixels: Uint8ClampedArray | Uint8Array,
  width: number,
  height: number,
): boolean {
  const border = borderOf(width, height);
  const middle = Math.floor(border.length / 2);
  const ground = [0, 1, 2].map(
    (part) => border.map((at) => pixels[at * 4 + part] ?? 0).toSorted((a, b) => a - b)[middle] ?? 0,
  );
  const distance = (at: number) =>
    sum(ground.map((value, part) => ((pixels[at * 4 + part] ?? 0) - value) ** 2));
  if (border.filter((at) => distance(at) <= alike).length < border.length * 0.75) return false;

  const open = border.filter((at) => distance(at) <= near);
  const isGround = new Uint8Array(weights.length);
  for (const at of open) isGround[at] = 1;
  for (let at = open.pop(); at !== undefined; at = open.pop()) {
    const x = at % width;
    const neighbours = [at - width, at + width, x > 0 ? at - 1 : -1, x < width - 1 ? at + 1 : -1];
    for (const next of neighbours) {
      if (next < 0 || next >= weights.length || isGround[next] || distance(next) > near) continue;
      isGround[next] = 1;
      open.push(next);
    }
  }
  for (const [at, is] of isGround.entries()) if (is) weights[at] = 0;
  const left = sum(weights) / weights.length;
  return left >= 0.025 && left <= 0.85;
}

/** The middle of head and shoulders: arms and tails below them would lead astray. */
function upperCentre(weights: Float64Array, width: number, height: number): number | undefined {
  const rows = Array.from({ length: height }, (_, y) =>
    sum(weights.subarray(y * width, (y + 1) * width)),
  );
  const total = sum(rows);
  const rowAt = (share: number) => {
    let running = 0;
    const found = rows.findIndex((weight) => (running += weight) >= total * share);
    return found === -1 ? height - 1 : found;
  };
  const top = rowAt(0.01);
  const upper = Math.max(1, Math.ceil((rowAt(0.99) - top + 1) * 0.55));
  let weight = 0;
  let moment = 0;
  for (let at = top * width; at < Math.min(height, top + upper) * width; at += 1) {
    weight += weights[at] ?? 0;
    moment += (weights[at] ?? 0) * ((at % width) + 0.5);
  }
  return weight === 0 ? undefined : moment / weight / width;
}

/** Photos are known by their whole content, so their number alone limits nothing. */
const limits = { entries: 24, characters: 4_194_304, longest: 2_097_152 };

/** Counts what a map holds by the addresses that are its keys. */
class Addresses<Value> extends Map<string, Value> {
  #characters = 0;

  hasRoomFor(address: string): boolean {
    return this.size < limits.entries && this.#characters + address.length <= limits.characters;
  }

  override set(address: string, value: Value): this {
    if (!this.has(address)) this.#characters += address.length;
    return super.set(address, value);
  }

  override delete(address: string): boolean {
    if (this.has(address)) this.#characters -= address.length;
    return super.delete(address);
  }
}

const profiles = new Addresses<PortraitProfile>();
const decoding = new Addresses<Promise<PortraitProfile>>();

const isHandy = (address: string) => address !== "" && address.length <= limits.longest;

export const knownProfile = (address: string): PortraitProfile | undefined => profiles.get(address);

/** Measures a picture that has been loaded. */
export function profileAvatarImage(image: HTMLImageElement): PortraitProfile {
  const address = image.getAttribute("src") ?? "";
  const known = profiles.get(address);
  if (known) return known;
  const { naturalWidth, naturalHeight } = image;
  if (!naturalWidth || !naturalHeight) return geometric();
  const aspect = naturalWidth / naturalHeight;
  const profile = { ...measure(image), aspect };
  if (isHandy(address)) {
    for (const oldest of profiles.keys()) {
      if (profiles.hasRoomFor(address)) break;
      profiles.delete(oldest);
    }
    profiles.set(address, profile);
  }
  return profile;
}

function measure(image: HTMLImageElement): PortraitProfile {
  const { naturalWidth, naturalHeight } = image;
  const scale = Math.min(1, longestSide / Math.max(naturalWidth, naturalHeight));
  const width = Math.max(1, Math.round(naturalWidth * scale));
  const height = Math.max(1, Math.round(naturalHeight * scale));
  try {
    const canvas = Object.assign(document.createElement("canvas"), { width, height });
    const context = canvas.getContext("2d", { willReadFrequently: true });
    context?.drawImage(image, 0, 0, width, height);
    const pixels = context?.getImageData(0, 0, width, height).data;
    return pixels ? portraitAspect(pixels, width, height) : geometric();
  } catch {
    return geometric();
  }
}

/** Measures a picture before it is shown; gives nothing where that would cost too much. Rejects for what is no picture. */
export async function decodeAvatarProfile(address: string): Promise<PortraitProfile | undefined> {
  const known = profiles.get(address) ?? decoding.get(address);
  if (known) return known;
  const canDecode = typeof Image === "function" && isHandy(address);
  if (!canDecode || !decoding.hasRoomFor(address)) return undefined;
  const image = new Image();
  image.decoding = "async";
  image.src = address;
  const measured = image
    .decode()
    .then(() => profileAvatarImage(image))
    .finally(() => decoding.delete(address));
  decoding.set(address, measured);
  return measured;
}
