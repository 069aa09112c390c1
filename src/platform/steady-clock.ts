// Runs inside a Web Worker: a message with a delay starts the timer of that number, one without ends it.
const timers = new Map<number, ReturnType<typeof setTimeout>>();

self.onmessage = (message: MessageEvent<{ number: number; delayMs?: number; repeats?: boolean }>) => {
  const { number, delayMs, repeats } = message.data;
  clearTimeout(timers.get(number));
  timers.delete(number);
  if (delayMs === undefined) return;
  const tell = () => self.postMessage(number);
  timers.set(number, repeats ? setInterval(tell, delayMs) : setTimeout(tell, delayMs));
};
