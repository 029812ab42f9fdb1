let count = 0;

setInterval(() => {
  count++;
  console.log(`Synced ${count} times.`);
}, 1000);
