// What only weak references hold lives to the end of the job that looked at it, and no longer.
const cleaned = [];
const registry = new FinalizationRegistry((held) => cleaned.push(held));
const references = [];
(() => {
  for (let i = 0; i < 3; i++) {
    const target = { i };
    references.push(new WeakRef(target));
    registry.register(target, i);
  }
})();
function churn() {
  let last;
  for (let i = 0; i < 300000; i++) last = { i, text: "text number " + i };
  return references.map((reference) => reference.deref()?.i).join();
}
if (churn() !== "0,1,2") throw new Error("gone within the job");
setTimeout(() => {
  churn();
  setTimeout(() => {
    churn();
    setTimeout(() => {
      const left = churn();
      if (left !== ",," || cleaned.sort().join() !== "0,1,2") throw new Error(`left ${left}, cleaned ${cleaned}`);
    });
  });
});
