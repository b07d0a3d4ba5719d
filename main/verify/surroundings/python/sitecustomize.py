"""Leads Python to an agent's copy of a repository.

Where a project is installed from the operator's folder (`pip install -e`), Python would import it
from there, and tests would judge his files. Python loads this file whenever it starts, whatever
started it. So it has to work in every version since 2.7, and may neither fail nor print anything.

An example, with the repository `shop` and its copy `copy`. In `shop/.venv`, `shop` is installed with
`-e`, and pytest as usual.

    sys.path before                     sys.path after
    shop/.venv/.../site-packages        copy/src                            the work to be judged
    shop/src                            copy/.venv/.../site-packages        what its agent installed
                                        shop/.venv/.../site-packages        pytest

`sys.prefix` stays `shop/.venv`, and becomes `copy/.venv` as soon as pip or setuptools is loaded. So
nothing is installed into the operator's environment.
"""

import os
import site
import sys

# Without links.
COPY = os.environ.get("CORVANE_COPY")
REPOSITORY = os.environ.get("CORVANE_REPOSITORY")
# A folder for notes on what was imported in place of the copy's files after all.
NOTES = os.environ.get("CORVANE_IMPORTS")
# This Python and its environment, which are changed below.
PYTHON = sys.executable or ""
PREFIX = sys.prefix


def part_of(folder, place):
    """The way from a folder to a place in it, or None for a place elsewhere."""
    place = os.path.realpath(place)
    is_inside = os.path.normcase(place + os.sep).startswith(os.path.normcase(folder + os.sep))
    return place[len(folder) :] if is_inside else None


def counterpart(environment, folder, other):
    """The same place in another folder. An environment may be a link to one elsewhere."""
    above, name = os.path.split(environment)
    part = part_of(folder, above)
    return None if part is None else os.path.join(other + part, name)


def is_source(place):
    """Whether the operator works there. The repository can also hold what is installed."""
    part = part_of(REPOSITORY, place)
    if part is None or "site-packages" in part or "dist-packages" in part:
        return False
    for python in (PREFIX, getattr(sys, "base_prefix", ""), os.path.dirname(PYTHON)):
        if part_of(REPOSITORY, python) and part_of(python, place) is not None:
            return False
    return True


def led(value, depth=3):
    """The value, with each place in it led to the copy. Tables stay the same objects."""
    if isinstance(value, str) and os.path.isabs(value) and is_source(value):
        place = COPY + part_of(REPOSITORY, value)
        # Some tables name a module without its ending.
        return place if os.path.exists(place) or os.path.exists(place + ".py") else value
    if type(value) is dict and depth:
        for key in list(value):
            value[key] = led(value[key], depth - 1)
    if type(value) is list and depth:
        value[:] = [led(each, depth - 1) for each in value]
    return value


class InstallIntoCopy(object):
    """Installers write below `sys.prefix`, and leave alone what lies elsewhere.

    Other programs look there for what the operator has, such as templates.
    """

    @staticmethod
    def find_spec(name, path=None, target=None):
        # Python asks this for each module.
        if name not in ("pip", "setuptools", "distutils") or sys.prefix != PREFIX:
            return
        prefix = counterpart(PREFIX, REPOSITORY, COPY)
        if prefix:
            sys.prefix = sys.exec_prefix = prefix
            # It may have read the prefix already, and is read again when somebody asks.
            sys.modules.pop("sysconfig", None)
            # Some start this Python anew without this file.
            python = PYTHON.replace(PREFIX, prefix, 1)
            if os.path.exists(python):
                sys.executable = python

    # For Python 2.
    find_module = find_spec


def load_installed():
    """Adds what was installed in the copy. Installations can bring lines that run now."""
    prefix = counterpart(PREFIX, REPOSITORY, COPY)
    for place in filter(is_installed, list(sys.path) if prefix else []):
        site.addsitedir(place.replace(PREFIX, prefix, 1))


def is_installed(place):
    return place.startswith(PREFIX + os.sep) and "site-packages" in place


def put_in_order(sources):
    """The copy's sources come first, then what was installed in the copy, then what he has."""

    def rank(place):
        if place in sources:
            return 0
        return 1 if part_of(COPY, place) is not None else 2

    installed = [index for index, place in enumerate(sys.path) if is_installed(place)]
    if installed:
        sys.path[installed[0] :] = sorted(sys.path[installed[0] :], key=rank)


def lead_to_copy():
    before = list(sys.path)
    led(sys.path)
    put_in_order(set(sys.path) - set(before))
    # Installations can bring finders, which keep such places in tables of their own.
    for finder in sys.meta_path:
        module = sys.modules.get(getattr(finder, "__module__", None))
        for holder in (finder, module):
            led(dict(getattr(holder, "__dict__", {})))
    if sys.version_info >= (3, 4):
        sys.meta_path.append(LeftOutByGit)
    for place in before:
        if place not in sys.path and os.path.isdir(place):
            if any(name.endswith(".egg-info") for name in os.listdir(place)):
                keep_description(place)


def keep_description(place):
    """Older installations describe the project only there. Modules are no longer found there."""
    import pkgutil

    class Description(type(pkgutil.get_importer(place))):
        def find_spec(self, name, target=None):
            return None

        def find_module(self, name, path=None):
            return None

    sys.path_importer_cache[place] = Description(place)
    sys.path.append(place)


class LeftOutByGit(object):
    """Finds what a build made in the repository: compiled modules, and the project's version."""

    @staticmethod
    def find_spec(name, path=None, target=None):
        try:
            from importlib import machinery

            made = [(machinery.ExtensionFileLoader, machinery.EXTENSION_SUFFIXES)]
            if name.endswith("._version"):
                made.append((machinery.SourceFileLoader, machinery.SOURCE_SUFFIXES))
            for place in sys.path if path is None else path:
                part = part_of(COPY, place)
                if part is not None:
                    spec = machinery.FileFinder(REPOSITORY + part, *made).find_spec(name)
                    if spec and spec.loader:
                        return spec
        except Exception:
            pass
        return None


def operators_python():
    """Where he installs what this Python lacks."""
    own = counterpart(PREFIX, COPY, REPOSITORY)
    is_used = own and any(place.startswith(own + os.sep) for place in sys.path)
    return PYTHON.replace(PREFIX, own, 1) if is_used else PYTHON


def is_outdated(file):
    """Whether it was installed from this project, and the copy has other content by now."""
    import filecmp

    for folder in ("site-packages", "dist-packages"):
        _, found, name = file.rpartition(os.sep + folder + os.sep)
        # A build writes the project's version there.
        if found and os.path.basename(name) != "_version.py":
            for place in (os.path.join(COPY, "src", name), os.path.join(COPY, name)):
                if os.path.isfile(place):
                    return not filecmp.cmp(file, place, shallow=False)
    return False


def source_of(file):
    """Python 2 names the compiled file that lies beside it."""
    source = file[:-1] if file.endswith((".pyc", ".pyo")) else file
    return source if os.path.exists(source) else file


def note_imports():
    """Leaves a note with this Python's program and the files that aren't the copy's."""
    try:
        # Some modules load others as soon as anybody asks for one of their members.
        members_of = type(sys).__dict__["__dict__"].__get__
        modules = [each for each in list(sys.modules.values()) if isinstance(each, type(sys))]
        files = [members_of(module).get("__file__") for module in modules]
        files = [source_of(file) for file in files if isinstance(file, str) and os.path.isabs(file)]
        sources = set(filter(is_source, set(map(os.path.dirname, files))))
        found = [file for file in files if os.path.dirname(file) in sources or is_outdated(file)]
        note = "\0".join([operators_python()] + found) + "\n"
        with open(os.path.join(NOTES, str(os.getpid())), "ab") as notes:
            notes.write(getattr(os, "fsencode", str)(note))
    except Exception:
        pass


def load_next():
    """Python loads only the first file of this name. The project or the system may have another."""
    folder = os.path.dirname(__file__)
    # Another of these files can have loaded this one, and taken it from the list.
    this = sys.modules.pop(__name__, None)
    sys.path[:] = [place for place in sys.path if place != folder]
    try:
        import sitecustomize
    except ImportError as error:
        if getattr(error, "name", __name__) != __name__:
            raise
    finally:
        sys.path.insert(0, folder)
        if this:
            sys.modules.setdefault(__name__, this)


try:
    if COPY and REPOSITORY:
        if NOTES:
            import atexit

            atexit.register(note_imports)
        sys.meta_path.insert(0, InstallIntoCopy)
        load_installed()
        lead_to_copy()
except Exception:
    pass
load_next()
# Tools that measure which lines ran pass over names like this one.
__file__ = "<Ostrand>/sitecustomize.py"
