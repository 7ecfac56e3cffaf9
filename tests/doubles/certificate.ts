import { generateKeyPairSync, randomBytes, sign } from "node:crypto";

/** One value of a certificate: what kind it is, how long it is, and what it holds. */
function value(tag: number, ...parts: Buffer[]): Buffer {
  const content = Buffer.concat(parts);
  const { length } = content;
  const size =
    length < 128 ? [length] : length < 256 ? [0x81, length] : [0x82, length >> 8, length];
  return Buffer.concat([Buffer.from([tag, ...size]), content]);
}

const sequence = (...parts: Buffer[]) => value(0x30, ...parts);
const name = (hex: string) => value(0x06, Buffer.from(hex, "hex"));
const text = (tag: number, content: string) => value(tag, Buffer.from(content));

const ecdsaWithSha256 = sequence(name("2a8648ce3d040302"));
const commonName = name("550403");
const alternativeNames = name("551d11");

/** A certificate for a host name that nobody has vouched for: programs under test are told to trust it. */
export function makeCertificate(host: string): { key: string; certificate: string } {
  const { publicKey, privateKey } = generateKeyPairSync("ec", { namedCurve: "P-256" });
  const owner = sequence(value(0x31, sequence(commonName, text(0x0c, "Zundra tests"))));
  const lifetime = sequence(text(0x17, "200101000000Z"), text(0x17, "491231235959Z"));
  const names = value(0x04, sequence(text(0x82, host)));
  const content = sequence(
    value(0xa0, value(0x02, Buffer.from([2]))),
    value(0x02, Buffer.concat([Buffer.from([1]), randomBytes(15)])),
    ecdsaWithSha256,
    owner,
    lifetime,
    owner,
    publicKey.export({ type: "spki", format: "der" }),
    value(0xa3, sequence(sequence(alternativeNames, names))),
  );
  const signature = value(0x03, Buffer.from([0]), sign("sha256", content, privateKey));
  const whole = sequence(content, ecdsaWithSha256, signature).toString("base64");
  const lines = whole.match(/.{1,64}/g)!.join("\n");
  return {
    key: privateKey.export({ type: "pkcs8", format: "pem" }).toString(),
    certificate: `-----BEGIN CERTIFICATE-----\n${lines}\n-----END CERTIFICATE-----\n`,
  };
}
