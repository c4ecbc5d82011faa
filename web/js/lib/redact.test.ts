import { afterEach, expect, test } from "vitest";
import { maskUrl, redact, secretsFrom, secretsIn } from "./redact";

afterEach(() => secretsFrom(() => []));

test.each([
  ["http://tv.example:8080/live/joe/s3cret/1204.ts", "http://tv.example:8080/live/***/***/1204.ts"],
  ["http://tv.example/joe/s3cret/1204", "http://tv.example/***/***/1204"],
  ["http://tv.example/joe/s3cret/1204.ts?x=1", "http://tv.example/***/***/1204.ts?x=1"],
  [
    "http://tv.example/get.php?Username=joe&PASSWORD=s3cret&type=m3u_plus",
    "http://tv.example/get.php?Username=***&PASSWORD=***&type=m3u_plus",
  ],
  [
    "http://tv.example/play?login=joe&pwd=s3cret&api_key=1f2e&id=7",
    "http://tv.example/play?login=***&pwd=***&api_key=***&id=7",
  ],
  ["https://joe:s3cret@tv.example/list.m3u", "https://***:***@tv.example/list.m3u"],
  [
    "stalker:http%3A%2F%2Fbox.example%2Fc%2F|00%3A1A%3A79%3A00%3A00%3A01|ffmpeg%20ch1",
    "stalker:http%3A%2F%2Fbox.example%2Fc%2F|***|ffmpeg%20ch1",
  ],
  ["http://cdn.example/live/news/index.m3u8", "http://cdn.example/live/news/index.m3u8"],
  ["http://cdn.example/vod/films/12-angry.mp4", "http://cdn.example/vod/films/12-angry.mp4"],
])("the address %s loses its credentials only", (url, masked) => {
  expect(maskUrl(url)).toBe(masked);
  expect(redact(`Échec (${url}), nouvel essai.`)).toBe(`Échec (${masked}), nouvel essai.`);
});

test.each([
  ["oauth=abc monkey=banana; pin=1", "oauth=*** monkey=*** pin=1"],
  ["/setup?k=1f2e&K=keep", "/setup?k=***&K=keep"],
  ["GET /movie/joe/s3cret/9.mkv 403", "GET /movie/***/***/9.mkv 403"],
  ["Cookie: mac=00:1A:79:00:00:01; stb_lang=fr", "Cookie: mac=*** stb_lang=fr"],
  ["Authorization: Bearer s3cret, then", "Authorization: *** then"],
  ['{"Authorization":"Basic am9lOnMzY3JldA=="}', '{"Authorization":"***"}'],
  ['Authorization: Digest username="joe", response="s3cret"', "Authorization: ***"],
  ["proxy socks5://joe:s3cret@10.0.0.1:1080", "proxy socks5://***:***@10.0.0.1:1080"],
  [
    '{"username": "joe", "password": "s3\\"cret", "port": "80"}',
    '{"username": "***", "password": "***", "port": "80"}',
  ],
  [
    '{"access_token": "s3cret", "client_secret": "s3cret"}',
    '{"access_token": "***", "client_secret": "***"}',
  ],
  [JSON.stringify('{"u":"joe","p":"s3cret","id":"a"}'), JSON.stringify('{"u":"***","p":"***","id":"a"}')],
  ["Image 25 sur 60, aucune coupure", "Image 25 sur 60, aucune coupure"],
  [undefined, ""],
])("the text %s", (text, masked) => expect(redact(text)).toBe(masked));

test("credentials inside a relayed address are found, even when the text was cut in an escape", () => {
  const inner = encodeURIComponent("http://tv.example/live/joe/s3cret/1.ts?username=joe&password=s3cret");
  for (const text of [
    `503 http://127.0.0.1:47800/relay?u=${inner}&t=1`,
    `/img?u=${encodeURIComponent(`http://h/relay?u=${inner}`)}`,
    `relay?u=${inner}%C`,
  ])
    expect(redact(text)).not.toMatch(/joe|s3cret/);
  const clean = `/img?u=${encodeURIComponent("http://logos.example/é t.png")}&w=200`;
  expect(redact(clean)).toBe(clean);
});

test("what the device knows as a secret is masked wherever it stands, however it is written", () => {
  const secret = `jo é/p?&"\\+%'w`;
  secretsFrom(() => ["joan", secret, "abc", "joan-of-arc"]);
  const address = `http://tv.example/x/${encodeURIComponent(secret)}/y?${new URLSearchParams({ a: secret })}`;
  for (const text of [
    secret,
    address,
    `/relay?u=${encodeURIComponent(address)}`,
    JSON.stringify({ why: JSON.stringify({ secret, address }) }),
  ])
    expect(redact(`Échec de ${text}, fin`)).toMatch(/^Échec de (?:(?!jo|%C3|é|w[/"\\,]).)*\*{3}.*, fin$/);
  expect(redact("abc Joan joan-of-arc")).toBe("abc *** ***");
  // A user name such as "live" or "user" doesn't hide what tells other secrets.
  secretsFrom(() => ["live", "user"]);
  expect(redact("http://h/live/joe/s3cret/1.ts?username=joe")).not.toMatch(/joe|s3cret/);
  secretsFrom(() => ["joan"]);
  expect(maskUrl("http://logos.example/joan/a.png")).toBe("http://logos.example/***/a.png");
});

test.each([
  ["http://joe:s3%40cret@tv.example/list.m3u", ["joe", "s3@cret"]],
  ["joe:s3@cret@10.0.0.1:3128", ["joe", "s3@cret"]],
  ["http://tv.example/playlist/j%20d/s3cret/m3u_plus?output=hls", ["j d", "s3cret"]],
  ["http://tv.example/get.php?username=j+d&password=100%&type=m3u", ["j d", "100%"]],
  ["http://tv.example:8080/public/list.m3u?lang=fr", []],
])("the address %s tells its secrets", (address, secrets) => expect(secretsIn(address)).toEqual(secrets));
