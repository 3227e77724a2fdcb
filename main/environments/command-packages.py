"""Shell commands can't write to this environment. What they install lies in a folder of their own, and goes first."""
import os
import site
import sys

OWN_PLACE = ("-t", "--target", "--prefix", "--root")


def is_pip():
    program = os.path.basename(sys.argv[0])
    # Older versions don't tell the module's name.
    module = getattr(sys, "orig_argv", ["pip"])
    return program.startswith("pip") or (program == "-m" and "pip" in module)


def lead_pip_to(folder):
    commands = [word for word in sys.argv[1:] if not word.startswith("-")]
    has_place = any(word.split("=")[0] in OWN_PLACE for word in sys.argv)
    if commands[:1] != ["install"] or has_place:
        return
    # The words, not the environment: pip starts others of its kind to build packages.
    sys.argv[:] = [word for word in sys.argv if word != "--user"]
    place = sys.argv.index("install") + 1
    sys.argv[place:place] = ["--prefix", folder, "--ignore-installed", "--no-warn-script-location"]


folder = os.environ.get("KORVANE_COMMAND_PACKAGES")
if folder:
    library = "Lib" if os.name == "nt" else "lib/python%d.%d" % sys.version_info[:2]
    before = list(sys.path)
    site.addsitedir(os.path.join(folder, library, "site-packages"))
    added = [path for path in sys.path if path not in before]
    first = next((index for index, path in enumerate(before) if "site-packages" in path), len(before))
    sys.path[:] = before[:first] + added + before[first:]
    if hasattr(sys, "argv") and is_pip():
        lead_pip_to(folder)
