"""Runs the Python code of one flow. The executor sends one JSON line for each piece and gets one back."""
import sys

# The working folder receives downloads, and a web site must not be able to put a module there.
sys.path = [folder for folder in sys.path if folder]

import functools
import json
import os
import queue
import signal
import threading

# The two streams belong to the executor. What the flow prints goes to the error stream, and from there to the log.
incoming = os.fdopen(os.dup(0), encoding="utf-8")
outgoing = os.fdopen(os.dup(1), "w", encoding="utf-8")
os.dup2(os.open(os.devnull, os.O_RDONLY), 0)
os.dup2(2, 1)
signal.signal(signal.SIGINT, signal.default_int_handler)
messages = queue.Queue()


def listen():
    for line in incoming:
        messages.put(json.loads(line))
    # The executor is gone, perhaps killed while endless code is running.
    os._exit(0)


def send(**message):
    outgoing.write(json.dumps(message, default=str, allow_nan=False) + "\n")
    outgoing.flush()


def ask(call, *arguments):
    number = ask.count = ask.count + 1
    send(call=call, arguments=arguments, number=number)
    answer = messages.get()
    while answer.get("number") != number:
        answer = messages.get()
    if "error" in answer:
        raise BrowserError(answer["error"])
    return answer.get("value")


ask.count = 0


class BrowserError(Exception):
    pass


class By:
    ID = "id"
    NAME = "name"
    XPATH = "xpath"
    TAG_NAME = "tag name"
    CLASS_NAME = "class name"
    CSS_SELECTOR = "css selector"
    LINK_TEXT = "link text"
    PARTIAL_LINK_TEXT = "partial link text"


class Keys:
    """The characters by which WebDriver names keys."""

    BACKSPACE, TAB, RETURN, ENTER, ESCAPE, SPACE = "\ue003", "\ue004", "\ue006", "\ue007", "\ue00c", " "
    PAGE_UP, PAGE_DOWN, END, HOME, DELETE = "\ue00e", "\ue00f", "\ue010", "\ue011", "\ue017"
    LEFT, UP, RIGHT, DOWN = ARROW_LEFT, ARROW_UP, ARROW_RIGHT, ARROW_DOWN = "\ue012", "\ue013", "\ue014", "\ue015"


class Searchable:
    _handle = None

    def find_elements(self, by=By.ID, value=""):
        return [Element(handle) for handle in ask("find", self._handle, by, value)]

    def find_element(self, by=By.ID, value=""):
        found = self.find_elements(by, value)
        if not found:
            raise BrowserError("找不到元素 " + value)
        return found[0]


class Element(Searchable):
    def __init__(self, handle):
        self._handle = handle

    text = property(lambda self: ask("text", self._handle))

    def click(self):
        ask("click", self._handle)

    def clear(self):
        ask("clear", self._handle)

    def send_keys(self, *keys):
        ask("send_keys", self._handle, "".join(map(str, keys)))

    def get_attribute(self, name):
        return ask("get_attribute", self._handle, name)


class Browser(Searchable):
    title = property(lambda self: ask("title"))
    current_url = property(lambda self: ask("current_url"))
    page_source = property(lambda self: ask("page_source"))

    def get(self, address):
        ask("get", None, address)

    def execute_script(self, script, *arguments):
        given = [{"handle": one._handle} if isinstance(one, Element) else {"value": one} for one in arguments]
        return ask("execute_script", None, script, given)


class Run:
    """`self` of the flow's code."""

    browser = Browser()
    # Opened for the code that asks, since any program can drive Chrome there.
    debug_port = functools.cached_property(lambda self: ask("debug_port"))


def serve():
    run = Run()
    names = {"__name__": "__main__", "self": run, "By": By, "Keys": Keys}
    while True:
        try:
            request = messages.get()
            if "code" not in request:
                continue
            names["Field"] = run.outputParameters = request["fields"]
            value = eval(compile(request["code"], "<flow>", request["mode"]), names)
            send(value=value, fields=run.outputParameters)
        except BaseException as error:
            send(error="%s: %s" % (type(error).__name__, error))


threading.Thread(target=listen, daemon=True).start()
serve()
