/** A little of everything. */
export const answerPart = (number: number): string => `## Part ${number}: why a value is missing

Six sensors on the mast send a reading every minute. A receiver in the house writes each one into \`data/readings.db\`, and **the page asks that file** for the *lowest and highest* value of every day; see [the docs](https://example.org/docs/${number}) and [weather.py](file:///work/station/weather.py#L${number + 1}).

1. Look at the receiver: its light blinks once a minute for every sensor that it hears.
2. Change the battery of the sensor that is silent. A new one lasts about 14 months.
   - In frost, lithium cells last longer.
   - \`check.py\` says when each sensor was last heard.
3. Run \`python3 tools/check.py\`.

| Sensor | Unit | Lowest | Highest |
| --- | --- | ---: | ---: |
| Outdoor | °C | −40 | 60 |
| Humidity | % | 1 | 99 |
| Pressure | hPa | 300 | 1,100 |

It follows from temperature and relative humidity, within 0.35 °C (Source: [Wikipedia](https://en.wikipedia.org/wiki/Dew_point), [WMO](https://library.wmo.int/)).

\`\`\`python
def dew_point(temperature: float, humidity: float) -> float:
    """In °C, over water."""
    gamma = log(humidity / 100) + 17.62 * temperature / (243.12 + temperature)
    return 243.12 * gamma / (17.62 - gamma)
\`\`\`

> Note that the station counts in local time, and that summer time begins in March.

`;

/** Whole parts, as many as fit into `length`. */
export function mixedAnswer(length: number): string {
  let text = "";
  let next = answerPart(1);
  for (let number = 2; text.length + next.length <= length; number++) {
    text += next;
    next = answerPart(number);
  }
  return text;
}
