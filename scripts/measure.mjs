// Runs the measurements of one bundled file of bench/, and prints them.
import { pathToFileURL } from 'node:url';

const round = (number) => Number(number.toPrecision(3));

const { measurements } = await import(pathToFileURL(process.argv[2]).href);
for (const measurement of measurements) {
  const { value, reference, unit, aim } = await measurement.run();
  const ratio = reference ? `, ${round(value / reference)} times ${round(reference)} ${unit}` : '';
  console.log(`${measurement.name}: ${round(value)} ${unit}${ratio} (aim: ${aim})`);
}
process.exit();
