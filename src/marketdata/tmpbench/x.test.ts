import { test } from 'vitest';
import { feeds } from '/work/main/bench/feeds2';
test('x', async () => { console.log(JSON.stringify(await feeds(), null, 1)); }, 300000);
